import { expect, it, vi } from 'vitest'
import { Emitter } from './events.ts'

it('tells every listener, whatever the others do', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const emitter = new Emitter<{ copied: [text: string] }>()
  const heard: string[] = []
  const listener = (text: string) => void heard.push(text)
  const stop = emitter.on('copied', listener)
  emitter.on('copied', () => {
    stop()
    throw new Error('broken')
  })
  emitter.on('copied', listener)
  emitter.once('copied', (text) => void heard.push(`once ${text}`))

  emitter.emit('copied', 'a')
  stop()
  emitter.emit('copied', 'b')
  expect(heard).toEqual(['a', 'a', 'once a', 'b'])
  expect(log).toHaveBeenCalledTimes(2)
  log.mockRestore()
})
