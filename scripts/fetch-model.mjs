// Downloads the model behind search by meaning, once: `npm run fetch-model`. Plain Node without packages.
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

/** One revision for good: what it holds cannot change. */
const SOURCE = 'https://huggingface.co/Xenova/all-MiniLM-L6-v2/resolve/3f2acba6462e3d3b009664b530c4de07dd85b448'

/** The files that the program reads, with the SHA-256 of their bytes. */
const FILES = {
  'vocab.txt': '07eced375cec144d27c900241f3e339478dec958f92fddbc551f295c992038a3',
  'onnx/model_quantized.onnx': 'afdb6f1a0e45b715d0bb9b11772f032c399babd23bfc31fed1c170afc848bdb1',
}

export const modelFolder = fileURLToPath(new URL('../resources/models/all-MiniLM-L6-v2', import.meta.url))

export const isModelThere = (folder = modelFolder) => Object.keys(FILES).every((name) => existsSync(join(folder, name)))

const matches = (bytes, sum) => createHash('sha256').update(bytes).digest('hex') === sum

/** Fetches what is missing or not what it should be; keeps nothing that does not match its sum. */
export async function fetchModel({ folder = modelFolder, source = SOURCE, files = FILES } = {}) {
  for (const [name, sum] of Object.entries(files)) {
    const path = join(folder, name)
    if (existsSync(path) && matches(readFileSync(path), sum)) continue
    const response = await fetch(`${source}/${name}`)
    if (!response.ok) throw new Error(`${name} could not be downloaded: the server answered ${response.status}.`)
    const bytes = new Uint8Array(await response.arrayBuffer())
    if (!matches(bytes, sum)) throw new Error(`${name} is not the file it should be, and was thrown away.`)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(`${path}.part`, bytes)
    renameSync(`${path}.part`, path)
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  console.log('Downloading the model for search by meaning (23 MB) …')
  try {
    await fetchModel()
    console.log('Search by meaning is ready from the next start on.')
  } catch (error) {
    console.error(`${error.message}${error.cause ? ` (${error.cause.message})` : ''}`)
    console.error('Check the connection and try again; until then searches go by words alone.')
    process.exit(1)
  }
}
