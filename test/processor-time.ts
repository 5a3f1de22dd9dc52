/** Processor time that this process has used, in ms. Unlike the clock, it says the same on a busy machine. */
export const processorTime = (): number => process.cpuUsage().user / 1000
