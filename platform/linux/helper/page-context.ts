import Gio from 'gi://Gio?version=2.0'
import GLib from 'gi://GLib?version=2.0'
import Soup from 'gi://Soup?version=3.0'
import WebKit2, {
  type Download,
  type Settings,
  type URISchemeRequest,
  type WebContext,
  type WebView,
} from 'gi://WebKit2?version=4.1'
import type { PageRules } from '../../windows.ts'
import type { HelperStart } from '../protocol.ts'
import { core } from './core.ts'

export let context: WebContext
export let rules: PageRules = { popupHosts: [], permissions: [] }

export function setRules(wish: PageRules): void {
  rules = wish
}

let windowOfView: (view: WebView | null) => number | null = () => null

const GRAPHICS = '__EGL_VENDOR_LIBRARY_FILENAMES'

/** Later versions draw pages with the graphics card only if this process has found it too. */
const LAST_WITHOUT_GRAPHICS = 50
const needsGraphics = Boolean(GLib.getenv('WAYLAND_DISPLAY')) || WebKit2.get_minor_version() > LAST_WITHOUT_GRAPHICS

/** GTK looks for OpenGL at its start, which loads 20 MiB that its windows never use. */
export function spareGraphics(): void {
  if (!needsGraphics) GLib.setenv('GDK_GL', 'disable', true)
}

/**
 * A context looks for graphics libraries once, while it is made. Only the pages' own processes, which start later, draw
 * with them: under X11 this one gets finished pictures, and holds 20 MiB less without.
 */
function withoutGraphics<Made>(make: () => Made): Made {
  if (needsGraphics) return make()
  const before = GLib.getenv(GRAPHICS)
  GLib.setenv(GRAPHICS, '/dev/null', true)
  try {
    return make()
  } finally {
    if (before === null) GLib.unsetenv(GRAPHICS)
    else GLib.setenv(GRAPHICS, before, true)
  }
}

/** Each page's process adds up its memory now and then, for 10 ms: every 30 seconds unless told otherwise. */
const MEMORY_CHECK_S = 60

/**
 * A page gives back what it can make again only when it is told that memory is short: from 70 MB on some of it at the next
 * check, from 100 MB on all. The shelf holds less in ordinary use, and comes sooner for what it keeps. It is never ended
 * for its size.
 */
const MEMORY_LIMIT_MB = 200
const DROP_SOME_FROM = 0.35
const DROP_ALL_FROM = 0.5

/** How the engine shuts its processes in; it ends the whole program where that fails. */
const SANDBOX_TRIAL = 'bwrap --ro-bind / / --dev /dev --proc /proc --unshare-user --unshare-pid --unshare-net true'

/** Root is not shut in by it, and some systems and containers let no user make one. */
function canSandbox(): boolean {
  if (new Gio.Credentials().get_unix_user() === 0 || !GLib.find_program_in_path('xdg-dbus-proxy')) return false
  try {
    const [, , , status] = GLib.spawn_command_line_sync(SANDBOX_TRIAL)
    return status === 0
  } catch {
    return false // Not installed.
  }
}

/** One web context for all windows, so that they share what pages store. */
export function openPageContext(start: HelperStart, findWindow: typeof windowOfView): void {
  windowOfView = findWindow
  const storage = new WebKit2.WebsiteDataManager({
    base_data_directory: start.pageStorage,
    base_cache_directory: start.pageCache,
  })
  const cookies = GLib.build_filenamev([start.pageStorage, 'cookies.sqlite'])
  storage.get_cookie_manager().set_persistent_storage(cookies, WebKit2.CookiePersistentStorage.SQLITE)
  const memory = new WebKit2.MemoryPressureSettings()
  memory.set_poll_interval(MEMORY_CHECK_S)
  memory.set_memory_limit(MEMORY_LIMIT_MB)
  memory.set_conservative_threshold(DROP_SOME_FROM)
  memory.set_strict_threshold(DROP_ALL_FROM)
  context = withoutGraphics(
    () => new WebKit2.WebContext({ website_data_manager: storage, memory_pressure_settings: memory }),
  )
  // Pages decode pictures and videos of strangers: what breaks out there finds no home folder.
  context.set_sandbox_enabled(canSandbox())
  // The pages are few and local: caches for browsing back and forth only cost memory.
  context.set_cache_model(WebKit2.CacheModel.DOCUMENT_VIEWER)

  const security = context.get_security_manager()
  for (const scheme of start.schemes) {
    context.register_uri_scheme(scheme, (request) => void answerRequest(request))
    security.register_uri_scheme_as_secure(scheme)
    security.register_uri_scheme_as_cors_enabled(scheme)
  }
  context.connect('download-started', (_context: WebContext, download: Download) => watchDownload(download))
}

export function pageSettings(): Settings {
  const settings = new WebKit2.Settings({
    javascript_can_access_clipboard: true,
    media_playback_requires_user_gesture: false,
    enable_back_forward_navigation_gestures: false,
    // Drawing without the graphics card costs 100 MiB less and has the first picture there half a second earlier.
    hardware_acceleration_policy: WebKit2.HardwareAccelerationPolicy.NEVER,
    enable_developer_extras: Boolean(GLib.getenv('VELLUMATE_DEBUG')),
    enable_write_console_messages_to_stdout: Boolean(GLib.getenv('VELLUMATE_DEBUG')),
  })
  // Hidden pages must keep up, or the first picture after a show comes late.
  const features = WebKit2.Settings.get_all_features()
  for (let index = 0; index < features.get_length(); index++) {
    const feature = features.get(index)
    if (feature.get_identifier().includes('Throttling')) settings.set_feature_enabled(feature, false)
  }
  return settings
}

async function answerRequest(request: URISchemeRequest): Promise<void> {
  let status = 404
  let stream: Gio.InputStream = Gio.MemoryInputStream.new_from_bytes(new GLib.Bytes(new Uint8Array()))
  let length = 0
  let type = 'application/octet-stream'
  const headers = Soup.MessageHeaders.new(Soup.MessageHeadersType.RESPONSE)
  // Our pages stand on another origin.
  headers.append('access-control-allow-origin', '*')
  try {
    const answer = await core.ask('media.request', { url: request.get_uri(), method: request.get_http_method() })
    if (answer.file !== undefined) {
      const file = Gio.File.new_for_path(answer.file)
      const info = file.query_info('standard::size,standard::content-type', Gio.FileQueryInfoFlags.NONE, null)
      stream = file.read(null)
      length = info.get_size()
      type = Gio.content_type_get_mime_type(info.get_content_type() ?? '') ?? type
    } else if (answer.bytes) {
      stream = Gio.MemoryInputStream.new_from_bytes(new GLib.Bytes(answer.bytes))
      length = answer.bytes.length
    }
    for (const [name, value] of Object.entries(answer.headers)) {
      if (name.toLowerCase() === 'content-type') type = value
      headers.append(name, value)
    }
    status = answer.status
  } catch {
    // The core is gone or the file is: "not found" says as much as the page needs.
  }
  const response = WebKit2.URISchemeResponse.new(stream, length)
  response.set_status(status, null)
  response.set_content_type(type)
  response.set_http_headers(headers)
  request.finish_with_response(response)
}

/** Pages download what is secret, such as a key: it is written where nobody else looks and moved when it is whole. */
function watchDownload(download: Download): void {
  const window = windowOfView(download.get_web_view())
  download.connect('decide-destination', (_download: Download, name: string) => {
    core.ask('media.download', name, window).then(
      (path) => (path === null ? download.cancel() : saveTo(download, path)),
      () => download.cancel(),
    )
    return true
  })
}

function saveTo(download: Download, path: string): void {
  const folder = GLib.dir_make_tmp('vellumate-XXXXXX')
  const file = Gio.File.new_for_path(GLib.build_filenamev([folder, 'download']))
  download.set_destination(file.get_uri())
  download.connect('finished', () => {
    try {
      file.set_attribute_uint32('unix::mode', 0o600, Gio.FileQueryInfoFlags.NONE, null)
      file.move(Gio.File.new_for_path(path), Gio.FileCopyFlags.OVERWRITE, null, null)
    } catch (error) {
      console.error(`A download could not be saved: ${error}`)
    }
    GLib.rmdir(folder)
  })
}
