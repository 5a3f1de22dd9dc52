import { expect, it } from 'vitest'
import { WordPieces } from './word-pieces.ts'

const pieces = ['[PAD]', '[UNK]', '[CLS]', '[SEP]', 'cafe', 'un', '##aff', '##able', 'do', "'", 't', '$', '5', '我']
const tokenizer = new WordPieces(pieces.join('\n'))
const split = (text: string, limit = 512) => tokenizer.encode(text, limit).map((id) => pieces[id])

it.each([
  ['Café', ['cafe']],
  ['unaffable un-un', ['un', '##aff', '##able', 'un', '[UNK]', 'un']],
  ["do't $5", ['do', "'", 't', '$', '5']],
  ['我我', ['我', '我']],
  ['do\u0000\u200bt\tdo', ['[UNK]', 'do']],
  ['x'.repeat(101), ['[UNK]']],
  ['', []],
])('splits %j as the model was taught', (text, expected) => {
  expect(split(text)).toEqual(['[CLS]', ...expected, '[SEP]'])
})

it('keeps to the window of the model', () => {
  expect(split('do '.repeat(9000), 5)).toEqual(['[CLS]', 'do', 'do', 'do', '[SEP]'])
  expect(() => new WordPieces('a\nb')).toThrow(/\[UNK]/)
})
