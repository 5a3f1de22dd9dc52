/** Requests and subscriptions that end together: what still arrives afterwards is dropped. */
interface Lifetime {
  ask: <Answer>(request: Promise<Answer>, take: (answer: Answer) => void, fail?: (error: unknown) => void) => void
  /** Takes what ends a subscription or a timer. */
  until: (...ends: (() => void)[]) => void
  end: () => void
}

const report = (error: unknown) => console.warn('[settings] a request failed', error)

export function beginLifetime(): Lifetime {
  let isOver = false
  const ends: (() => void)[] = []
  return {
    ask(request, take, fail = report) {
      request.then(
        (answer) => isOver || take(answer),
        (error) => isOver || fail(error),
      )
    },
    until: (...more) => void ends.push(...more),
    end() {
      isOver = true
      for (const end of ends.splice(0)) end()
    },
  }
}
