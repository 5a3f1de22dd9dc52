/** Takes a value from a page; throws for one of another kind. */
export type Reader<Value> = (value: unknown) => Value

function refuse(wanted: string): never {
  throw new TypeError(`This request needs ${wanted}`)
}

export const text: Reader<string> = (value) => (typeof value === 'string' ? value : refuse('a text'))
export const number: Reader<number> = (value) =>
  typeof value === 'number' && Number.isFinite(value) ? value : refuse('a number')
export const flag: Reader<boolean> = (value) => (typeof value === 'boolean' ? value : refuse('true or false'))

/** A number of things. */
export const count: Reader<number> = (value) =>
  Number.isSafeInteger(value) && Number(value) >= 0 ? Number(value) : refuse('a whole number')

/** The texts of a list; entries of other kinds are left out. */
export const texts: Reader<string[]> = (value) =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : refuse('a list of texts')

export const anyRecord: Reader<Record<string, unknown>> = (value) =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as Record<string, unknown>)
    : refuse('a record')

export const oneOf =
  <Value extends string>(...values: readonly Value[]): Reader<Value> =>
  (value) =>
    values.find((one) => one === value) ?? refuse(`one of ${values.join(', ')}`)

/** A value that does not fit counts as left out. */
export const optional =
  <Value>(read: Reader<Value>): Reader<Value | undefined> =>
  (value) => {
    if (value === undefined || value === null) return undefined
    try {
      return read(value)
    } catch {
      return undefined
    }
  }

/** Keeps only the fields named. */
export const record =
  <Fields extends object>(fields: { [Name in keyof Fields]-?: Reader<Fields[Name]> }): Reader<Fields> =>
  (value) => {
    const given = anyRecord(value)
    const readers = Object.entries(fields) as [string, Reader<unknown>][]
    const kept = readers.map(([name, read]) => [name, read(given[name])] as const)
    return Object.fromEntries(kept.filter(([, one]) => one !== undefined)) as Fields
  }
