import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Tools } from '../../core/processes.ts'
import { clearCopiesFolder } from './clear-copies.ts'

/**
 * Puts the HTML of a file and the text on standard input on the macOS pasteboard, with the rich text that native
 * programs paste.
 */
const WRITE_RICH_JXA = `
ObjC.import('AppKit')
function run([path]) {
  const pasteboard = $.NSPasteboard.generalPasteboard
  pasteboard.clearContents
  const item = $.NSPasteboardItem.alloc.init
  const html = $.NSString.stringWithContentsOfFileEncodingError(path, $.NSUTF8StringEncoding, null)
  if (!html.isNil()) {
    const bytes = html.dataUsingEncoding($.NSUTF8StringEncoding)
    const rich = $.NSAttributedString.alloc.initWithHTMLDocumentAttributes(bytes, null)
    if (!rich.isNil()) {
      const all = $.NSMakeRange(0, rich.length)
      const put = (data, type) => { if (!data.isNil() && Number(data.length) > 0) item.setDataForType(data, type) }
      put(rich.RTFDFromRangeDocumentAttributes(all, $({})), 'com.apple.flat-rtfd')
      put(rich.RTFFromRangeDocumentAttributes(all, $({})), 'public.rtf')
    }
    item.setStringForType(html, 'public.html')
  }
  const input = $.NSFileHandle.fileHandleWithStandardInput.readDataToEndOfFile
  const text = $.NSString.alloc.initWithDataEncoding(input, $.NSUTF8StringEncoding)
  item.setStringForType(text, 'public.utf8-plain-text')
  return pasteboard.writeObjects($([item])) ? 'ok' : 'fail'
}`

/** True when the pasteboard took HTML, rich text and text as one item. */
export async function writeHtmlAndTextMac(html: string, text: string, tools: Tools): Promise<boolean> {
  if (tools.platform !== 'darwin') return false
  let path = ''
  try {
    path = join(await clearCopiesFolder(), `paste-rich-${Date.now()}.html`)
    await writeFile(path, html, { mode: 0o600 })
    const run = { input: text || ' ', limit: 30_000 }
    const { ok, stdout } = await tools.run('osascript', ['-l', 'JavaScript', '-e', WRITE_RICH_JXA, path], run)
    const answer = stdout.toString('utf8').trim()
    if (answer === 'ok') console.log(`[writeRich] mac RTFD+HTML ok, html ${html.length}`)
    else if (ok) console.warn(`[writeRich] mac RTFD write returned ${answer}`)
    else console.warn('[writeRich] mac RTFD write failed')
    return answer === 'ok'
  } catch (error) {
    console.warn('[writeRich] mac RTFD write failed', (error as Error).message)
    return false
  } finally {
    if (path) await rm(path, { force: true })
  }
}
