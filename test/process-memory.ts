import { readdirSync, readFileSync } from 'node:fs'

/** What `look` finds of a process and of all that it started; one that ends meanwhile is skipped. */
export function eachOfTree<Found>(pid: number, look: (pid: number) => Found): Found[] {
  try {
    const children = readdirSync(`/proc/${pid}/task`).flatMap((task) =>
      readFileSync(`/proc/${pid}/task/${task}/children`, 'utf8').split(' ').filter(Boolean).map(Number),
    )
    return [look(pid), ...children.flatMap((child) => eachOfTree(child, look))]
  } catch {
    return []
  }
}

const processName = (pid: number) => readFileSync(`/proc/${pid}/comm`, 'utf8').trim()

interface Mapping {
  /** Its file and the place in it; undefined for memory without a file. */
  source?: string
  own: number
  shared: number
}

function mappings(pid: number): Mapping[] {
  const parts = readFileSync(`/proc/${pid}/smaps`, 'utf8').split(/^(?=[\da-f]+-[\da-f]+ )/m)
  return parts.map((part) => {
    const [, place, device, inode] = part.split(' ', 5).slice(1)
    const size = (name: string) => Number(new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(part)?.[1] ?? 0) / 1024
    const own = size('Anonymous')
    if (inode === '0') return { own: size('Rss'), shared: 0 }
    return { source: `${device} ${inode} ${place}`, own, shared: size('Rss') - own }
  })
}

/**
 * What a process and all that it started hold in memory, in MiB; by the processes' names. What several of them share is
 * counted once, and what other programs share with them counts in full: it would be there without those too.
 */
export function memoryByProcess(pid: number): Map<string, number> {
  const processes = eachOfTree(pid, (one) => ({ name: processName(one), mappings: mappings(one) }))
  const shared = new Map<string, { most: number; sum: number }>()
  for (const mapping of processes.flatMap((one) => one.mappings)) {
    if (!mapping.source) continue
    const { most, sum } = shared.get(mapping.source) ?? { most: 0, sum: 0 }
    shared.set(mapping.source, { most: Math.max(most, mapping.shared), sum: sum + mapping.shared })
  }
  const found = new Map<string, number>()
  for (const { name, mappings } of processes)
    for (const { source, own, shared: part } of mappings) {
      const all = source === undefined ? undefined : shared.get(source)
      const share = all && part > 0 ? (part / all.sum) * all.most : 0
      found.set(name, (found.get(name) ?? 0) + own + share)
    }
  return found
}
