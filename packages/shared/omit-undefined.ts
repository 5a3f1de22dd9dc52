function isPlainRecord(value: object): value is Record<string, unknown> {
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

function clean(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.filter((entry) => entry !== undefined).map(clean)
  if (!isPlainRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value)
      .filter(([, member]) => member !== undefined)
      .map(([key, member]) => [key, clean(member)]),
  )
}

/** A copy without members that have no value: the cloud database refuses them. Dates, bytes and its own markers stay. */
export function omitUndefinedDeep<Value>(value: Value): Value {
  return clean(value) as Value
}
