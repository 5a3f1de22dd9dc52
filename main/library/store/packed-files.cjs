/**
 * Pictures and kept files lie beside the library. A copy that the user takes away holds them in a table of its own, sealed
 * like the clips, which programs that know nothing of it leave alone.
 */
const { createCipheriv, createDecipheriv, randomBytes } = require('node:crypto')
const { closeSync, mkdirSync, openSync, readdirSync, readSync, writeSync } = require('node:fs')
const { dirname, join, relative, sep } = require('node:path')

const PART_BYTES = 4 * 1024 * 1024
const IV_BYTES = 12
const TAG_BYTES = 16

/** What is being written, or can be made again. */
const isPassing = (name) => /\.(?:part|partial)$/.test(name) || name === 'materialized'

function* filesIn(folder) {
  let entries
  try {
    entries = readdirSync(folder, { withFileTypes: true })
  } catch {
    return // Nothing was kept there yet.
  }
  for (const entry of entries) {
    if (isPassing(entry.name)) continue
    if (entry.isDirectory()) yield* filesIn(join(folder, entry.name))
    else if (entry.isFile()) yield join(folder, entry.name)
  }
}

const nameOfPart = (name, part) => Buffer.from(`${name}\0${part}`)

function seal(key, bytes, name, part) {
  const iv = randomBytes(IV_BYTES)
  const cipher = createCipheriv('aes-256-gcm', key, iv).setAAD(nameOfPart(name, part))
  return Buffer.concat([iv, cipher.update(bytes), cipher.final(), cipher.getAuthTag()])
}

function unseal(key, sealed, name, part) {
  const tagAt = sealed.length - TAG_BYTES
  const decipher = createDecipheriv('aes-256-gcm', key, sealed.subarray(0, IV_BYTES), { authTagLength: TAG_BYTES })
  decipher.setAAD(nameOfPart(name, part)).setAuthTag(sealed.subarray(tagAt))
  return Buffer.concat([decipher.update(sealed.subarray(IV_BYTES, tagAt)), decipher.final()])
}

function packFiles(db, { folder, names, key }) {
  db.exec('CREATE TABLE library_files (name TEXT NOT NULL, part INTEGER NOT NULL, content BLOB NOT NULL)')
  const add = db.prepare('INSERT INTO library_files VALUES (?, ?, ?)')
  const buffer = Buffer.alloc(PART_BYTES)
  const pack = db.transaction((path) => {
    const name = relative(folder, path).split(sep).join('/')
    const file = openSync(path, 'r')
    try {
      for (let part = 0; ; part++) {
        const length = readSync(file, buffer, 0, PART_BYTES, null)
        if (length > 0 || part === 0) add.run(name, part, seal(key, buffer.subarray(0, length), name, part))
        if (length < PART_BYTES) return
      }
    } finally {
      closeSync(file)
    }
  })
  for (const name of names)
    for (const path of filesIn(join(folder, name))) {
      try {
        pack(path)
      } catch (error) {
        if (error.code !== 'ENOENT') throw error // Its clip was erased meanwhile.
      }
    }
}

/** Writes the packed files into a folder and takes them out of the library. */
function unpackFiles(db, { folder, names, key }) {
  if (!db.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'library_files'").get()) return
  for (const { name, part, content } of db.prepare('SELECT * FROM library_files ORDER BY rowid').iterate()) {
    const steps = name.split('/')
    // Nobody else can seal such a name; but one that leads elsewhere is followed in no case.
    if (!names.includes(steps[0]) || steps.includes('..')) continue
    const path = join(folder, ...steps)
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
    const file = openSync(path, part === 0 ? 'w' : 'a', 0o600)
    try {
      writeSync(file, unseal(key, content, name, part))
    } finally {
      closeSync(file)
    }
  }
  db.exec('DROP TABLE library_files')
  db.exec('VACUUM')
}

module.exports = { packFiles, unpackFiles }
