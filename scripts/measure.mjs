// One subject of `npm run bench`, in a process of its own: what it starts and what it leaves behind touch no other.
import { pathToFileURL } from 'node:url'

const end = (answer) => process.send(answer, () => process.exit(answer.figures ? 0 : 1))
try {
  const { default: measure } = await import(pathToFileURL(process.argv[2]))
  end({ figures: await measure() })
} catch (error) {
  // The program under test has its own way with errors that nobody catches: it notes them and goes on.
  end({ error: error?.stack ?? String(error) })
}
