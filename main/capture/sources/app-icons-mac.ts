import { readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { systemTools, type Tools } from '../../core/processes.ts'

/** Edge of an icon in pixels. */
export const ICON_PX = 128

/** Draws the icon of an application, found by path, bundle id or name, into a PNG file; prints whose it is. */
const MAC_ICON_JXA = `
ObjC.import('AppKit')
function run([path, bundleId, name, output, size]) {
  const workspace = $.NSWorkspace.sharedWorkspace
  const pathOf = (found) => (found.isNil() ? '' : ObjC.unwrap(found))
  const urlOf = (id) => {
    const url = workspace.URLForApplicationWithBundleIdentifier(id)
    return url.isNil() ? '' : ObjC.unwrap(url.path)
  }
  const target =
    (path && $.NSFileManager.defaultManager.fileExistsAtPath(path) && path) ||
    (bundleId && urlOf(bundleId)) ||
    (name && pathOf(workspace.fullPathForApplication(name)))
  if (!target) return ''
  const icon = workspace.iconForFile(target)
  if (icon.isNil()) return ''
  const edge = Number(size) || ${ICON_PX}
  const bitmap = $.NSBitmapImageRep.alloc
    .initWithBitmapDataPlanesPixelsWidePixelsHighBitsPerSampleSamplesPerPixelHasAlphaIsPlanarColorSpaceNameBytesPerRowBitsPerPixel(
      null, edge, edge, 8, 4, true, false, 'NSDeviceRGBColorSpace', 0, 0)
  if (bitmap.isNil()) return ''
  const COPY = 1, PNG = 4
  const context = $.NSGraphicsContext
  context.saveGraphicsState
  context.setCurrentContext(context.graphicsContextWithBitmapImageRep(bitmap))
  icon.drawInRectFromRectOperationFraction($.NSMakeRect(0, 0, edge, edge), $.NSMakeRect(0, 0, 0, 0), COPY, 1)
  context.restoreGraphicsState
  const png = bitmap.representationUsingTypeProperties(PNG, $.NSDictionary.dictionary)
  return !png.isNil() && png.writeToFileAtomically(output, true) ? target : ''
}`

interface MacIconRequest {
  /** Each may be empty. */
  path: string
  bundleId: string
  name: string
  /** The PNG file to write. */
  output: string
  size: number
}

/** Asks macOS for the icon as the Finder shows it; true when the file was written. */
export async function renderMacIconViaJxa(request: MacIconRequest, tools: Tools = systemTools): Promise<boolean> {
  const { path, bundleId, name, output, size } = request
  const args = ['-l', 'JavaScript', '-e', MAC_ICON_JXA, path, bundleId, name, output, String(size)]
  const { ok, stdout } = await tools.run('osascript', args, { limit: 4000 })
  return ok && stdout.toString('utf8').trim() !== ''
}

async function readBundleIconFile(bundlePath: string, tools: Tools): Promise<string | null> {
  const plist = join(bundlePath, 'Contents', 'Info.plist')
  const { stdout } = await tools.run('plutil', ['-convert', 'json', '-o', '-', plist], { limit: 1500 })
  try {
    const name: unknown = JSON.parse(stdout.toString('utf8')).CFBundleIconFile
    if (typeof name !== 'string' || !name) return null
    return /\.[a-z\d]+$/i.test(name) ? name : `${name}.icns`
  } catch {
    return null // No bundle, or one without a readable list of facts.
  }
}

let conversions = 0

async function convertIcnsToPng(iconPath: string, size: number, tools: Tools): Promise<Buffer | null> {
  const output = join(tmpdir(), `vellumate-sips-${process.pid}-${Date.now()}-${conversions++}.png`)
  try {
    const args = ['-s', 'format', 'png', '-Z', String(size), iconPath, '--out', output]
    const { ok } = await tools.run('sips', args, { limit: 2500 })
    const png = ok ? await readFile(output) : null
    return png?.length ? png : null
  } catch {
    return null // The tool said yes and wrote nothing.
  } finally {
    await rm(output, { force: true })
  }
}

/** The icon file inside an application's bundle, for when macOS draws none. */
export async function readMacBundleIconPng(
  bundlePath: string,
  size = ICON_PX,
  tools: Tools = systemTools,
): Promise<Buffer | null> {
  const file = await readBundleIconFile(bundlePath, tools)
  return file ? convertIcnsToPng(join(bundlePath, 'Contents', 'Resources', file), size, tools) : null
}
