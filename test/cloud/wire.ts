import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'

/**
 * One address for everything that the cloud serves, and a network that can fail: each engine that a test wants to cut
 * off gets its own.
 */
export interface Wire {
  /** "host:port" */
  readonly address: string
  /** Ends every connection and takes no new one. */
  refuse(): void
  /** Lets new connections through again. */
  restore(): void
  /** As after sleep: open connections stay open and carry nothing any more, new ones work. */
  silence(): void
  close(): Promise<void>
}

/** Calls of the document service begin with the greeting of HTTP/2; all others go to the web server. */
export async function openWire(documentPort: number, webPort: number, ownPort = 0): Promise<Wire> {
  const pairs = new Set<[Socket, Socket]>()
  const server = createServer({ noDelay: true }, (near) => {
    near.on('error', () => near.destroy())
    near.once('data', (first) => {
      const farPort = first.toString('latin1', 0, 3) === 'PRI' ? documentPort : webPort
      const far = connect({ port: farPort, host: '127.0.0.1', noDelay: true })
      const pair: [Socket, Socket] = [near, far]
      pairs.add(pair)
      far.on('error', () => near.destroy())
      far.on('close', () => near.destroy())
      near.on('close', () => {
        far.destroy()
        pairs.delete(pair)
      })
      far.write(first)
      near.pipe(far).pipe(near)
    })
  })
  server.listen(ownPort, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo

  const end = () => {
    for (const [near, far] of pairs) {
      near.resetAndDestroy()
      far.destroy()
    }
  }
  return {
    address: `127.0.0.1:${port}`,
    refuse() {
      server.close()
      end()
    },
    restore() {
      if (!server.listening) server.listen(port, '127.0.0.1')
    },
    silence() {
      for (const [near, far] of pairs) {
        near.unpipe(far)
        far.unpipe(near)
        far.removeAllListeners('close')
        // Still read, so that nobody notices: what arrives is lost.
        near.resume()
        far.resume()
      }
    },
    async close() {
      server.close()
      end()
    },
  }
}
