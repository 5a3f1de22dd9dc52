import { isAscii } from 'node:buffer'

/** The text that bytes stand for. One of plain letters, as most long ones are, is made ten times as fast. */
export const utf8Text = (bytes: Buffer): string => bytes.toString(isAscii(bytes) ? 'latin1' : 'utf8')
