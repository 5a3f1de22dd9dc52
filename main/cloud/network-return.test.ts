import { createServer } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it, vi } from 'vitest'
import { until } from '../../test/until.ts'
import { freePort } from '../../test/free-port.ts'
import { watchNetworkReturn } from './network-return.ts'

it('reconnects when someone answers again, and only while there is no connection', async () => {
  const port = await freePort()
  const reconnect = vi.fn(async () => network.tell(true))
  const network = watchNetworkReturn({ host: '127.0.0.1', port }, reconnect)
  network.tell(false)
  await wait(1700)
  expect(reconnect).not.toHaveBeenCalled()
  const server = createServer().listen(port, '127.0.0.1')
  await until(() => expect(reconnect).toHaveBeenCalledOnce())
  await wait(1700)
  expect(reconnect).toHaveBeenCalledOnce()
  server.close()
})
