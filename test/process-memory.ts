import { readdirSync, readFileSync } from 'node:fs'

/** What a process and all that it started hold in memory, shared parts counted once, in MiB; by the processes' names. */
export function memoryByProcess(pid: number): Map<string, number> {
  const name = readFileSync(`/proc/${pid}/comm`, 'utf8').trim()
  const share = /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1] ?? '0'
  const found = new Map([[name, Number(share) / 1024]])
  const children = readdirSync(`/proc/${pid}/task`).flatMap((task) =>
    readFileSync(`/proc/${pid}/task/${task}/children`, 'utf8').split(' ').filter(Boolean),
  )
  for (const child of children)
    for (const [other, mebibytes] of memoryByProcess(Number(child)))
      found.set(other, (found.get(other) ?? 0) + mebibytes)
  return found
}
