import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isModelThere } from './fetch-model.mjs'
import { fail, root } from './setup.mjs'

/** Debian has these on every machine. */
const COMMON = {
  'Apache-2.0': '/usr/share/common-licenses/Apache-2.0',
  'LGPL-3.0-or-later': '/usr/share/common-licenses/LGPL-3',
}

/** For packages that name this licence and leave its text out. */
const MIT = `Permission is hereby granted, free of charge, to any person obtaining a copy of this software and associated documentation files (the "Software"), to deal in the Software without restriction, including without limitation the rights to use, copy, modify, merge, publish, distribute, sublicense, and/or sell copies of the Software, and to permit persons to whom the Software is furnished to do so, subject to the following conditions:

The above copyright notice and this permission notice shall be included in all copies or substantial portions of the Software.

THE SOFTWARE IS PROVIDED "AS IS", WITHOUT WARRANTY OF ANY KIND, EXPRESS OR IMPLIED, INCLUDING BUT NOT LIMITED TO THE WARRANTIES OF MERCHANTABILITY, FITNESS FOR A PARTICULAR PURPOSE AND NONINFRINGEMENT. IN NO EVENT SHALL THE AUTHORS OR COPYRIGHT HOLDERS BE LIABLE FOR ANY CLAIM, DAMAGES OR OTHER LIABILITY, WHETHER IN AN ACTION OF CONTRACT, TORT OR OTHERWISE, ARISING FROM, OUT OF OR IN CONNECTION WITH THE SOFTWARE OR THE USE OR OTHER DEALINGS IN THE SOFTWARE.`

function licenceOf(name) {
  const folder = join(root, 'node_modules', name)
  const read = (file) => readFileSync(join(folder, file), 'utf8').trim()
  const files = readdirSync(folder).filter((file) => /^(licen[cs]e|copying|notice|third-?party)/i.test(file))
  if (files.length > 0) return files.map(read).join('\n\n')
  const { license, author, homepage, repository } = JSON.parse(read('package.json'))
  const maker = [author?.name ?? author, homepage ?? repository?.url].filter(Boolean).join(', ')
  // A package of compiled libraries lists theirs there.
  const [others = ''] = (existsSync(join(folder, 'README.md')) && /^## Licensing\n[^]*/m.exec(read('README.md'))) || []
  if (license !== 'MIT' && !COMMON[license]) fail(`The package ${name} comes without the text of its licence.`)
  return [`Copyright: ${maker}`, COMMON[license] ? `${license}: see ${COMMON[license]}` : MIT, others]
    .filter(Boolean)
    .join('\n\n')
}

/** Beside the program in an archive of nodejs.org, and where Debian's packages keep theirs. */
function licenceOfNode() {
  const places = [join(dirname(dirname(process.execPath)), 'LICENSE'), '/usr/share/doc/nodejs/LICENSE']
  const found = places.find(
    (place) => existsSync(place) && readFileSync(place, 'utf8').startsWith('Node.js is licensed'),
  )
  return found
    ? readFileSync(found, 'utf8').trim()
    : fail(`The licence of this Node.js is missing: put it at ${places[0]}.`)
}

/** The text of a Debian package's copyright file: whose the program is, and the licence of all that comes with it. */
export function copyrightFile(packages) {
  const { license } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
  const namesByText = new Map([[licenceOfNode(), ['Node.js']]])
  for (const name of packages) {
    const text = licenceOf(name)
    namesByText.set(text, [...(namesByText.get(text) ?? []), name])
  }
  if (isModelThere())
    namesByText.set(`Apache-2.0: see ${COMMON['Apache-2.0']}`, ['The language model all-MiniLM-L6-v2'])
  const others = [...namesByText].map(([text, names]) => `${'-'.repeat(80)}\n${names.join(', ')}\n\n${text}`)
  const own = `Vellumate\n\nCopyright: the makers of Vellumate\nLicence: ${license ?? 'all rights reserved'}`
  return [own, 'It comes with the following, each under its own licence.', ...others, ''].join('\n\n')
}
