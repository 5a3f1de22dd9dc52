import { describe, expect, it } from 'vitest'
import { ClipboardLock } from './clipboard-lock.ts'

describe('the clipboard lock', () => {
  it('runs sections one after another, and what is called inside as a part of them', async () => {
    const lock = new ClipboardLock()
    const steps: string[] = []
    const section = (name: string) =>
      lock.run(async () => {
        steps.push(`${name} begins`)
        await lock.run(async () => void steps.push(`${name} inside`))
        await new Promise(setImmediate)
        steps.push(`${name} ends`)
      })
    const refused = lock.run(() => Promise.reject(new Error('no')))
    const all = Promise.all([section('a'), section('b')])
    expect(lock.taken).toBe(true)
    await expect(refused).rejects.toThrow('no')
    await all
    expect(steps).toEqual(['a begins', 'a inside', 'a ends', 'b begins', 'b inside', 'b ends'])
    expect(lock.taken).toBe(false)
  })

  it('takes work that outlives its section for work of its own', async () => {
    const lock = new ClipboardLock()
    const steps: string[] = []
    let late = Promise.resolve()
    await lock.run(async () => {
      late = new Promise((resolve) => setTimeout(resolve, 5)).then(() => lock.run(async () => void steps.push('late')))
    })
    await lock.run(async () => {
      await new Promise((resolve) => setTimeout(resolve, 20))
      steps.push('second')
    })
    await late
    expect(steps).toEqual(['second', 'late'])
  })
})
