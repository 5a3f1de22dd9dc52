import { connect } from 'node:net'

const CHECK_MS = 1500
const LONGEST_CHECK_MS = 60_000
const CONNECT_LIMIT_MS = 3000

/** Whether anyone answers at this address. */
function isReachable(host: string, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host, port, timeout: CONNECT_LIMIT_MS })
    const settle = (answer: boolean) => () => {
      socket.destroy()
      resolve(answer)
    }
    socket.once('connect', settle(true)).once('timeout', settle(false)).once('error', settle(false))
  })
}

/**
 * Reconnects within moments after the network is back, and `sync-lifecycle.ts` goes on with all that waited. The client
 * library itself waits longer after each try that fails, in the end for minutes.
 */
export function watchNetworkReturn(address: { host: string; port: number }, reconnect: () => Promise<void>) {
  let timer: NodeJS.Timeout | undefined
  let checkMs = CHECK_MS

  async function check(): Promise<void> {
    const asked = timer
    const isAnswered = await isReachable(address.host, address.port)
    if (timer !== asked) return
    if (isAnswered) {
      // Someone answers, but it need not be the cloud, as in a hotel's network: then less and less often.
      checkMs = Math.min(checkMs * 2, LONGEST_CHECK_MS)
      await reconnect()
    }
    if (timer === asked) timer = setTimeout(() => void check(), checkMs).unref()
  }
  const stop = () => {
    clearTimeout(timer)
    timer = undefined
    checkMs = CHECK_MS
  }
  return {
    /** What the listeners learn: whether their news comes from the cloud. */
    tell(isConnected: boolean): void {
      if (isConnected) stop()
      else timer ??= setTimeout(() => void check(), checkMs).unref()
    },
    stop,
  }
}
