// @vitest-environment happy-dom
import { act, useEffect } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { ConfirmProvider, useConfirm, type Confirm } from './confirm.tsx'

let root: Root
let confirm: Confirm
function Asker() {
  const ask = useConfirm()
  useEffect(() => {
    confirm = ask
  }, [ask])
  return <button type="button">Opener</button>
}
beforeEach(async () => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })
  root = createRoot(document.body.appendChild(document.createElement('div')))
  await act(() =>
    root.render(
      <ConfirmProvider>
        <Asker />
      </ConfirmProvider>,
    ),
  )
})
afterEach(() => act(() => root.unmount()))

/** Asks without waiting for the answer, which comes back in a box. */
async function ask(title: string, typeToConfirm?: string) {
  const copy = { title, body: 'It is gone then.', confirmLabel: 'Erase', typeToConfirm }
  const answer: { yes?: boolean } = {}
  await act(() => void confirm({ copy, destructive: true }).then((yes) => (answer.yes = yes)))
  return answer
}
const button = (name: string) =>
  [...document.querySelectorAll<HTMLButtonElement>('[role=alertdialog] button')].find(
    (one) => one.textContent === name,
  )!
const field = () => document.querySelector<HTMLInputElement>('[role=alertdialog] input')!
const press = (key: string) =>
  act(() =>
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })),
  )
function type(text: string) {
  const set = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!
  return act(() => {
    set.call(field(), text)
    field().dispatchEvent(new Event('input', { bubbles: true }))
  })
}

test('the first key press means no, and only a press on yes means yes', async () => {
  const first = await ask('Erase it?')
  expect(document.activeElement).toBe(button('Cancel'))
  await press('Escape')
  expect(first).toEqual({ yes: false })
  const second = await ask('Erase it?')
  await act(() => button('Erase').click())
  expect(second).toEqual({ yes: true })
})

test('a newer question answers the older one with no and starts afresh', async () => {
  const older = await ask('Erase one?', 'ERASE')
  await type('ERASE')
  const newer = await ask('Erase all?', 'ERASE')
  expect(older).toEqual({ yes: false })
  expect(field().value).toBe('')
  expect(button('Erase').disabled).toBe(true)
  expect(newer).toEqual({})
})

test('yes waits for the word as it is written', async () => {
  const answer = await ask('Erase all?', 'ERASE')
  expect(document.activeElement).toBe(field())
  await type('erase')
  await press('Enter')
  expect(button('Erase').disabled).toBe(true)
  expect(answer).toEqual({})
  await type(' ERASE ')
  await press('Enter')
  expect(answer).toEqual({ yes: true })
})
