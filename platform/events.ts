/** Ends one listening; calling it again does nothing. */
type StopListening = () => void

/** Something that emits events. Each event's name leads to the list of what its listeners are handed. */
export interface EventSource<Events extends Record<keyof Events, unknown[]>> {
  on<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => void): StopListening
  once<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => void): StopListening
}

type Listeners<Events extends Record<keyof Events, unknown[]>> = {
  [Name in keyof Events]?: readonly ((...args: Events[Name]) => void)[]
}

/** An event source with its sending end. A listener that throws takes nothing from the others. */
export class Emitter<Events extends Record<keyof Events, unknown[]>> implements EventSource<Events> {
  // Lists are replaced, never changed: a listener may add or remove listeners while an event is under way.
  #listeners: Listeners<Events> = {}

  on<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => void): StopListening {
    // A fresh function each time, so that one listener can be added twice and taken off once.
    const own = (...args: Events[Name]) => listener(...args)
    this.#listeners[name] = [...(this.#listeners[name] ?? []), own]
    return () => {
      this.#listeners[name] = this.#listeners[name]?.filter((one) => one !== own)
    }
  }

  once<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => void): StopListening {
    const stop = this.on(name, (...args) => {
      stop()
      listener(...args)
    })
    return stop
  }

  emit<Name extends keyof Events>(name: Name, ...args: Events[Name]): void {
    for (const listener of this.#listeners[name] ?? []) {
      try {
        listener(...args)
      } catch (error) {
        console.error(`[desktop] a listener for "${String(name)}" failed:`, error)
      }
    }
  }
}
