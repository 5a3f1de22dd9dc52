import { computeClipHash } from '../main/core/content-hash.ts'
import { detectColor } from '../packages/shared/colors.ts'
import { detectEntities } from '../packages/shared/entities.ts'
import { detectProvenance } from '../packages/shared/provenance.ts'
import { looksSensitive } from '../packages/shared/sensitive-content.ts'
import type { Figure } from './figure.ts'

const PARAGRAPH =
  'The committee met on March 3 to discuss the budget; Ada (555-0142, ada@example.com) had sent the figures.\n' +
  'They will meet again at 12 Main Street, Springfield, IL 62701, and publish the minutes {draft} after that.\n\n'

/** Everything that capture learns from a text before it stores it. */
function analyse(text: string): void {
  computeClipHash('text', text)
  looksSensitive(text)
  detectProvenance(text)
  detectEntities(text)
  detectColor(text)
}

export default function measureTextAnalysis(): Figure[] {
  return [
    { name: 'Full analysis of 1 KB of text', length: 1_000, runs: 1_000 },
    { name: 'Full analysis of 100 KB of text', length: 100_000, runs: 200 },
    { name: 'Full analysis of 1 MB of text', length: 1_000_000, runs: 50, aim: 50 },
  ].map(({ name, length, runs, aim }) => {
    const text = PARAGRAPH.repeat(Math.ceil(length / PARAGRAPH.length)).slice(0, length)
    const times = Array.from({ length: runs }, () => {
      const start = performance.now()
      analyse(text)
      return performance.now() - start
    }).sort((a, b) => a - b)
    return { name, value: times[Math.floor(runs / 2)]!, unit: 'ms', aim }
  })
}
