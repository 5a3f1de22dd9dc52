import { expect, it } from 'vitest'
import { Wire } from './wire.ts'

it('carries large bytes at any place of a message without holding anything up', async () => {
  type Echo = { echo(...args: unknown[]): unknown[] }
  let sent = 0
  const here: Wire<Echo, object> = new Wire((pieces) => {
    for (const piece of pieces) {
      sent += piece.length
      there.receive(piece)
    }
  })
  const there: Wire<object, Echo> = new Wire((pieces) => pieces.forEach((piece) => here.receive(piece)))
  there.serve({ echo: (...args) => args })
  const picture = Buffer.alloc(40_000_000, 'picture')
  const answer = await here.ask('echo', { formats: { png: picture }, text: 'é' }, null, [Buffer.from('small')])
  // Written out as numbers, they would be three times as long and take some seconds.
  expect(sent).toBeLessThan(picture.length + 1000)
  const [{ formats, text }, nothing, [small]] = answer as [{ formats: { png: Buffer }; text: string }, null, Buffer[]]
  expect(Buffer.compare(formats.png, picture)).toBe(0)
  expect([text, nothing, String.fromCharCode(...small!)]).toEqual(['é', null, 'small'])
})
