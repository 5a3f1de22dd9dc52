/** One line of what `npm run bench` prints. Every unit is such that less is better. */
export interface Figure {
  name: string
  value: number
  unit: 'ms' | 's' | 'MB' | '%' | 'frames' | 'times'
  /** The most that it should be; more than that is marked. */
  aim?: number
  /** What the value is to be read with. */
  note?: string
}
