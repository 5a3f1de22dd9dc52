import { expect, test } from 'vitest'
import { detectLanguage, highlightCode } from './highlighting.ts'

test.each([
  [
    'function late(fn, ms) {\n  let timer\n  return (...args) => {\n    clearTimeout(timer)\n    timer = setTimeout(() => fn(...args), ms)\n  }\n}',
    'JavaScript',
  ],
  [
    'export function fold<T>(list: readonly T[], start: number): number {\n  for (const one of list) sum += one\n}',
    'TypeScript',
  ],
  [
    'def fib(n):\n    a, b = 0, 1\n    while a < n:\n        print(a)\n\nif __name__ == "__main__":\n    fib(1)',
    'Python',
  ],
  ['{\n  "name": "vellumate",\n  "private": true,\n  "scripts": {"start": "node a.js"}\n}', 'JSON'],
  ['#!/bin/bash\nset -e\nfor f in *.txt; do\n  echo "$f"\ndone', 'Shell'],
  ['SELECT id, count(*) FROM users WHERE total > 10 GROUP BY id ORDER BY 2 DESC', 'SQL'],
  ['public class Main {\n  public static void main(String[] args) {\n    System.out.println("hi");\n  }\n}', 'Java'],
  ['Dear Robin, the invoice is due on the 14th.', null],
])('tells the language of %j', (code, label) => {
  expect(detectLanguage(code).label).toBe(label)
})

test('colours every character and keeps it as text', () => {
  const hostile = `<img src=x onerror="steal('&amp;')"> // </span><script>alert(1)</script>\n`.repeat(40)
  const { tokens } = highlightCode(`const a = 'b & c'\n${hostile}`)
  expect(tokens?.map(([text]) => text).join('')).toBe(`const a = 'b & c'\n${hostile}`)
  expect(tokens).toContainEqual(['const', 'keyword'])
})
