import { readFileSync } from 'node:fs'
import { eachOfTree } from './process-memory.ts'

/** Processor time that this process has used, in ms. Unlike the clock, it says the same on a busy machine. */
export const processorTime = (): number => process.cpuUsage().user / 1000

const TICKS_PER_SECOND = 100

/** Seconds of a processor that a process and all that it started have used so far, those that have ended included. */
export const processorSeconds = (pid: number): number =>
  eachOfTree(pid, (one) => {
    const status = readFileSync(`/proc/${one}/stat`, 'utf8')
    // The name before the last ")" may hold anything.
    const fields = status.slice(status.lastIndexOf(')') + 2).split(' ')
    return fields.slice(11, 15).reduce((ticks, field) => ticks + Number(field), 0)
  }).reduce((sum, ticks) => sum + ticks / TICKS_PER_SECOND, 0)
