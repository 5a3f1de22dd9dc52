import { extname, isAbsolute, parse, relative, sep } from 'node:path'

const MAX_UNITS = 180
/** File systems take 255 bytes; the rest is for what is appended while a file is written. */
const MAX_BYTES = 240
const MAX_EXTENSION = 16

const fits = (name: string) => name.length <= MAX_UNITS && Buffer.byteLength(name) <= MAX_BYTES

/** Cuts a name where file systems would refuse it. Its extension stays: without it no program opens the file. */
function cut(name: string): string {
  if (fits(name)) return name
  const found = extname(name)
  const extension = found.length <= MAX_EXTENSION ? found : ''
  const letters = Array.from(name.slice(0, name.length - extension.length)).slice(0, MAX_UNITS)
  while (letters.length > 0 && !fits(letters.join('') + extension)) letters.pop()
  return letters.join('').trim() + extension
}

/** One part of a path made of a name from outside: an id, a file's name. It never leads out of its folder. */
export function safeSegment(value: string, fallback: string): string {
  const name = cut(
    value
      // oxlint-disable-next-line no-control-regex -- they are what no file name may hold
      .replace(/[\u0000-\u001f]/g, '_')
      .normalize('NFC')
      .replace(/[<>:"/\\|?*]/g, '_'),
  )
  const visible = name.trim()
  return /^\.+$/.test(visible) ? '_' : visible ? name : fallback
}

/** Names as `clean` makes them, for files that end in one folder: two that would become equal stay two. */
export function distinctNames(names: readonly string[], clean: (name: string) => string): string[] {
  const taken = new Set(names.filter((name) => clean(name) === name))
  return names.map((name) => {
    const cleaned = clean(name)
    if (cleaned === name) return name
    const { name: stem, ext } = parse(cleaned)
    let free = cleaned
    for (let count = 2; taken.has(free); count++) free = `${stem} (${count})${ext}`
    taken.add(free)
    return free
  })
}

/** Whether a path lies in a folder, or is the folder. */
export function isWithin(root: string, candidate: string): boolean {
  const path = relative(root, candidate)
  return path === '' || (path !== '..' && !path.startsWith(`..${sep}`) && !isAbsolute(path))
}
