// @vitest-environment happy-dom
import { act, useState } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { Dialog } from './dialog.tsx'
import { isLayerOpen } from './layers.ts'
import { Select } from './menu.tsx'

const OPTIONS = [
  { value: 'small', label: 'Small' },
  { value: 'medium', label: 'Medium' },
  { value: 'large', label: 'Large' },
] as const

function Form() {
  const [size, setSize] = useState<(typeof OPTIONS)[number]['value']>('medium')
  const [open, setOpen] = useState(true)
  return (
    <Dialog open={open} onClose={() => setOpen(false)} title="Cards">
      <Select label="Size" value={size} options={OPTIONS} onChange={setSize} />
    </Dialog>
  )
}

let root: Root
beforeEach(async () => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })
  root = createRoot(document.body.appendChild(document.createElement('div')))
  await act(() => root.render(<Form />))
})
afterEach(() => act(() => root.unmount()))

const press = (key: string) =>
  act(() =>
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })),
  )
const focused = () => document.activeElement?.textContent

test('a choice works from the keyboard, and Escape closes one layer at a time', async () => {
  const select = document.querySelector<HTMLElement>('.select')!
  select.focus()
  await press('ArrowDown')
  expect(focused()).toBe('Medium')
  await press('ArrowDown')
  expect(focused()).toBe('Large')
  await act(() => (document.activeElement as HTMLElement).click())
  expect(focused()).toBe('Large')
  expect(document.activeElement).toBe(select)

  await press('ArrowDown')
  await press('Escape')
  expect(document.querySelector('[role="menu"]')).toBeNull()
  expect(document.activeElement).toBe(select)
  await press('Escape')
  expect(document.querySelector('[role="dialog"]')).toBeNull()
  expect(isLayerOpen()).toBe(false)
})
