/** Two numbers that both threads see: how many runs are under way, and whether no more may begin. */
const [RUNS, CLOSED] = [0, 1]
const LONGEST_RUN_MS = 5000

/**
 * The model runner's native code ends the whole program when its thread is stopped while it computes. So the thread asks
 * here before each run, and `close` waits for the run under way before the thread is stopped: some tenths of a second.
 */
export class RunGate {
  private readonly state: Int32Array

  constructor(readonly memory = new SharedArrayBuffer(8)) {
    this.state = new Int32Array(memory)
  }

  /** For the thread that runs the model. */
  async run<Result>(work: () => Promise<Result>): Promise<Result> {
    Atomics.add(this.state, RUNS, 1)
    try {
      if (Atomics.load(this.state, CLOSED)) throw new Error('The embedding worker is stopping')
      return await work()
    } finally {
      Atomics.sub(this.state, RUNS, 1)
      Atomics.notify(this.state, RUNS)
    }
  }

  /** For the thread that stops it: nothing runs any more when this returns. */
  close(): void {
    Atomics.store(this.state, CLOSED, 1)
    const end = Date.now() + LONGEST_RUN_MS
    for (let runs = Atomics.load(this.state, RUNS); runs > 0 && Date.now() < end; runs = Atomics.load(this.state, RUNS))
      Atomics.wait(this.state, RUNS, runs, end - Date.now())
  }
}
