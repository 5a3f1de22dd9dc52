import { cutText } from '../../../packages/shared/cut-text.ts'
import { mkdtemp, readFile, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ItemMetadata } from '../../../packages/shared/clip.ts'
import { isVideoFileExtension } from '../../../packages/shared/clip-media.ts'
import { jpegDataUrl, pngDataUrl } from '../../core/pictures.ts'
import { systemTools, type Tools } from '../../core/processes.ts'
import { hasTool } from '../../core/installed-tools.ts'
import { canDecodeNativeImages, runSerialNativeImageWork } from './thumbnails.ts'

const AUDIO_EXTENSIONS = new Set(['mp3', 'm4a', 'wav', 'aac', 'flac', 'ogg', 'aiff', 'aif', 'wma'])
const MAX_TAG_LENGTH = 200
/** For a drive that hangs; a busy computer takes its time. */
const FILM_LIMIT_MS = 30_000

/** The picture that macOS shows for a document, as a data URL. */
async function quickLookMac(path: string, tools: Tools): Promise<string | null> {
  if (!canDecodeNativeImages()) return null
  return runSerialNativeImageWork('quick_look', async () => {
    const folder = await mkdtemp(join(tmpdir(), 'vellumate-ql-'))
    try {
      await tools.run('qlmanage', ['-t', '-s', '512', '-o', folder, path], { limit: 8000 })
      const name = (await readdir(folder)).find((entry) => entry.endsWith('.png'))
      const png = name ? await readFile(join(folder, name)) : null
      return png?.length ? pngDataUrl(png) : null
    } finally {
      await rm(folder, { recursive: true, force: true })
    }
  })
}

/** The frame at one second, 480 px wide, as a data URL. */
async function ffmpegVideoThumbnail(path: string, tools: Tools): Promise<string | null> {
  if (!canDecodeNativeImages()) return null
  return runSerialNativeImageWork('ffmpeg_thumb', async () => {
    const frame = ['-frames:v', '1', '-vf', 'scale=480:-2', '-q:v', '6', '-f', 'mjpeg', 'pipe:1']
    const run = { limit: FILM_LIMIT_MS, maxBytes: 4 * 1024 * 1024 }
    const { ok, stdout } = await tools.run('ffmpeg', ['-y', '-ss', '1', '-i', path, ...frame], run)
    return ok && stdout.length > 0 ? jpegDataUrl(stdout) : null
  })
}

export async function videoPoster(path: string, tools: Tools = systemTools): Promise<string | null> {
  const frame = (await hasTool('ffmpeg', tools)) ? await ffmpegVideoThumbnail(path, tools) : null
  return frame ?? (tools.platform === 'darwin' ? quickLookMac(path, tools) : null)
}

/** Only macOS draws documents; elsewhere their card shows the kind of file. */
export const documentPreview = async (path: string, tools: Tools = systemTools): Promise<string | null> =>
  tools.platform === 'darwin' ? quickLookMac(path, tools) : null

type MediaFacts = Pick<ItemMetadata, 'mediaDuration' | 'mediaTitle' | 'mediaArtist'>

function mediaFacts(duration: string | undefined, title?: string, artist?: string): MediaFacts {
  const seconds = duration ? Number(duration) : NaN
  return {
    ...(Number.isFinite(seconds) && { mediaDuration: Math.round(seconds) }),
    ...(title && { mediaTitle: cutText(title, MAX_TAG_LENGTH) }),
    ...(artist && { mediaArtist: cutText(artist, MAX_TAG_LENGTH) }),
  }
}

async function mdlsAttr(path: string, attribute: string, tools: Tools): Promise<string | undefined> {
  const { stdout } = await tools.run('mdls', ['-name', attribute, '-raw', path], { limit: 4000 })
  const value = stdout.toString('utf8').trim()
  return value && value !== '(null)' ? value : undefined
}

async function macMediaFacts(path: string, isAudio: boolean, tools: Tools): Promise<MediaFacts> {
  const duration = await mdlsAttr(path, 'kMDItemDurationSeconds', tools)
  if (!isAudio) return mediaFacts(duration)
  const title = await mdlsAttr(path, 'kMDItemTitle', tools)
  // Authors come as a list in parentheses, each in double quotes.
  const authors = await mdlsAttr(path, 'kMDItemAuthors', tools)
  const artist = authors
    ?.replace(/^\(\s*/, '')
    .replace(/\s*\)$/, '')
    .replace(/^"/, '')
    .replace(/"$/, '')
  return mediaFacts(duration, title, artist)
}

async function ffprobeMediaFacts(path: string, isAudio: boolean, tools: Tools): Promise<MediaFacts> {
  if (!(await hasTool('ffprobe', tools))) return {}
  const wanted = ['-show_entries', 'format=duration:format_tags=title,artist', '-of', 'default=noprint_wrappers=1']
  const run = { limit: FILM_LIMIT_MS, maxBytes: 1024 * 1024 }
  const { stdout } = await tools.run('ffprobe', ['-v', 'error', ...wanted, path], run)
  const facts = new Map<string, string>()
  for (const line of stdout.toString('utf8').split('\n')) {
    const equals = line.indexOf('=')
    const value = line.slice(equals + 1).trim()
    if (equals > 0 && value) facts.set(line.slice(0, equals).trim().toLowerCase().replace(/^tag:/, ''), value)
  }
  return isAudio
    ? mediaFacts(facts.get('duration'), facts.get('title'), facts.get('artist'))
    : mediaFacts(facts.get('duration'))
}

/** How long a film or a piece of music lasts, and for music what it is and by whom. */
export async function mediaMetadata(path: string, extension: string, tools: Tools = systemTools): Promise<MediaFacts> {
  const isAudio = AUDIO_EXTENSIONS.has(extension)
  if (!isAudio && !isVideoFileExtension(extension)) return {}
  return tools.platform === 'darwin' ? macMediaFacts(path, isAudio, tools) : ffprobeMediaFacts(path, isAudio, tools)
}
