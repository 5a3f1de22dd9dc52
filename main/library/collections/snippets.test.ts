import { afterAll, beforeEach, expect, it, vi } from 'vitest'
import { libraryFolder } from '../../../test/library-fixture.ts'

const place = libraryFolder()
const library = place.open()
afterAll(place.remove)
beforeEach(() => {
  for (const { id } of library.listSnippets()) library.deleteSnippet(id)
})

it('keeps snippets in the order of their triggers and their texts sealed', () => {
  for (const trigger of ['cat', ' BUS ', 'ärger', 'car']) library.createSnippet({ trigger, body: `to ${trigger}` })
  expect(library.listSnippets().map(({ trigger }) => trigger)).toEqual(['BUS', 'car', 'cat', 'ärger'])
  expect(library['store'].get<{ body: string }>('SELECT body FROM snippets LIMIT 1')?.body).toMatch(/^enc:v1:/)
  expect(library.findSnippet(' ÄRGER')).toMatchObject({ trigger: 'ärger', body: 'to ärger' })
  expect(library.findSnippet(' ')).toBeNull()
})

it('changes only what a patch names', () => {
  const made = library.createSnippet({ trigger: 'sig', body: 'Ann', name: 'Signature' }, 1000)
  expect(library.updateSnippet(made.id, { body: 'Ann B.' }, 2000)).toEqual({ ...made, body: 'Ann B.', updatedAt: 2000 })
  expect(library.updateSnippet(made.id, { name: null }, 3000)).not.toHaveProperty('name')
  expect(library.listSnippets()).toMatchObject([{ trigger: 'sig', body: 'Ann B.', createdAt: 1000, updatedAt: 3000 }])
  expect(library.updateSnippet('none', { body: '' })).toBeNull()
  expect(() => library.updateSnippet(made.id, { trigger: ' ' })).toThrow('Trigger is required')
  expect(() => library.createSnippet({ trigger: '', body: '' })).toThrow('Trigger is required')
  expect(() => library.createSnippet({ trigger: 'sig', body: '' })).toThrow(/UNIQUE/)
})

it('takes over the snippets of other devices, one by one', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const made = library.createSnippet({ trigger: 'sig', body: 'Ann' }, 1000)
  const changed = { id: made.id, trigger: 'SIG', body: 'Bea', createdAt: 1, updatedAt: 5000 }
  expect(library.upsertSnippet(changed)).toEqual(changed)
  expect(library.listSnippets()).toEqual([{ ...changed, createdAt: 1000 }])
  expect(library.upsertSnippet({ ...changed, id: 'other' })).toBeNull()
  expect(warn).toHaveBeenCalledOnce()
  expect(library.deleteSnippet(made.id)).toBe(true)
  expect(library.deleteSnippet(made.id)).toBe(false)
})
