// One subject of `npm run bench`, in a process of its own: what it starts and what it leaves behind touch no other.
import { pathToFileURL } from 'node:url'

const { default: measure } = await import(pathToFileURL(process.argv[2]))
process.send(await measure(), () => process.exit(0))
