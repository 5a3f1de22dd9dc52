import Atk from 'gi://Atk?version=1.0'
import GLib from 'gi://GLib?version=2.0'
import Gio from 'gi://Gio?version=2.0'
import type GdkPixbuf from 'gi://GdkPixbuf?version=2.0'
import Gdk from 'gi://Gdk?version=3.0'
import type GObject from 'gi://GObject?version=2.0'
import WebKit2, {
  type NavigationAction,
  type NavigationPolicyDecision,
  type PolicyDecision,
  type ResponsePolicyDecision,
  type ScriptMessage,
  type WebView,
} from 'gi://WebKit2?version=4.1'
import { urlHostMatches } from '../../../packages/shared/external-urls.ts'
import type { PageGone, PagePermission } from '../../windows.ts'
import { context, pageSettings, rules } from './page-context.ts'

Gio._promisify(WebKit2.WebView.prototype, 'call_async_javascript_function', 'call_async_javascript_function_finish')
Gio._promisify(WebKit2.WebView.prototype, 'get_snapshot', 'get_snapshot_finish')

export interface PageEvents {
  loading(loading: boolean): void
  gone(gone: PageGone): void
  linkRefused(url: string): void
  /** Shows the view of an allowed popup in a window of its own. */
  popup(page: Page): void
}

interface Address {
  scheme: string
  place: string
}

function addressOf(url: string | null): Address | undefined {
  try {
    const uri = GLib.Uri.parse((url ?? '').replace(/^blob:/, ''), GLib.UriFlags.NONE)
    const scheme = uri.get_scheme()
    return { scheme, place: scheme === 'file' ? uri.get_path() : `${uri.get_host() ?? ''}:${uri.get_port()}` }
  } catch {
    return undefined
  }
}

const GONE_REASONS: Record<number, PageGone> = {
  [WebKit2.WebProcessTerminationReason.CRASHED]: { reason: 'crashed', exitCode: 1 },
  [WebKit2.WebProcessTerminationReason.EXCEEDED_MEMORY_LIMIT]: { reason: 'oom', exitCode: 1 },
  [WebKit2.WebProcessTerminationReason.TERMINATED_BY_API]: { reason: 'clean-exit', exitCode: 0 },
}

function permissionAsked(request: GObject.Object): PagePermission | undefined {
  if (request instanceof WebKit2.UserMediaPermissionRequest) return 'media'
  if (request instanceof WebKit2.NotificationPermissionRequest) return 'notifications'
  if (request instanceof WebKit2.ClipboardPermissionRequest) return 'clipboard-read'
  return undefined
}

/** A web view that shows our own pages, or, as a popup, another host's page for signing in. */
export class Page {
  readonly view: WebView
  readonly settings = pageSettings()
  readonly #content = new WebKit2.UserContentManager()
  #origin: Address | undefined

  constructor(
    readonly events: PageEvents,
    readonly opener?: Page,
  ) {
    const common = { user_content_manager: this.#content, settings: this.settings }
    this.view = new WebKit2.WebView(
      opener ? { ...common, related_view: opener.view } : { ...common, web_context: context },
    )
    // Else the toolkit tells screen readers a moment later that the view has the focus, and they leave what has it in the
    // page. Asked for before it has a parent, the accessible would never have one, and readers would lose the window.
    this.view.connect('parent-set', () => void this.view.get_accessible()?.set_role(Atk.Role.REDUNDANT_OBJECT))
    this.view.connect('context-menu', () => true)
    this.view.connect('decide-policy', (_view: WebView, decision: PolicyDecision, type: number) =>
      this.#decide(decision, type),
    )
    this.view.connect('create', (_view: WebView, action: NavigationAction) =>
      this.#openPopup(action.get_request().get_uri()),
    )
    this.view.connect(
      'permission-request',
      (_view: WebView, request: GObject.Object & { allow(): void; deny(): void }) => {
        const permission = permissionAsked(request)
        if (!opener && permission && rules.permissions.includes(permission)) request.allow()
        else request.deny()
        return true
      },
    )
    this.view.connect('load-changed', (_view: WebView, event: number) => {
      if (event === WebKit2.LoadEvent.STARTED) events.loading(true)
      if (event === WebKit2.LoadEvent.FINISHED) events.loading(false)
    })
    this.view.connect('web-process-terminated', (_view: WebView, reason: number) =>
      events.gone(GONE_REASONS[reason] ?? { reason: 'crashed', exitCode: 1 }),
    )
  }

  load(url: string): void {
    this.#origin = addressOf(url)
    this.view.load_uri(url)
  }

  /** Runs a script before the page's own, in the top frame; the script itself has to look where it is. */
  setScript(source: string): void {
    const { TOP_FRAME } = WebKit2.UserContentInjectedFrames
    this.#content.remove_all_scripts()
    const script = WebKit2.UserScript.new(source, TOP_FRAME, WebKit2.UserScriptInjectionTime.START, null, null)
    this.#content.add_script(script)
  }

  /** Listens to what the page posts to `webkit.messageHandlers` under this name. */
  hear(name: string, listener: (text: string) => void): void {
    this.#content.connect(`script-message-received::${name}`, (_content: unknown, message: ScriptMessage) =>
      listener(message.get_js_value().to_string()),
    )
    this.#content.register_script_message_handler(name)
  }

  /** Lays a style of ours over the page's own, in place of the last one. */
  setStyle(css: string): void {
    this.#content.remove_all_style_sheets()
    const { TOP_FRAME } = WebKit2.UserContentInjectedFrames
    this.#content.add_style_sheet(WebKit2.UserStyleSheet.new(css, TOP_FRAME, WebKit2.UserStyleLevel.USER, null, null))
  }

  async evaluate(expression: string): Promise<string | null> {
    const body = `return (${expression}\n)`
    const value = await this.view.call_async_javascript_function(body, -1, null, null, null, null)
    return value.to_json(0)
  }

  async capture(): Promise<Uint8Array> {
    const { SnapshotRegion, SnapshotOptions } = WebKit2
    const surface = await this.view.get_snapshot(SnapshotRegion.VISIBLE, SnapshotOptions.TRANSPARENT_BACKGROUND, null)
    const { width, height } = this.view.get_allocation()
    const picture = Gdk.pixbuf_get_from_surface(surface as never, 0, 0, width, height) as GdkPixbuf.Pixbuf | null
    const [, bytes] = picture?.save_to_bufferv('png', [], []) ?? []
    if (!bytes) throw new Error('The page gave no picture')
    return bytes
  }

  #isOwn(url: string): boolean {
    const address = addressOf(url)
    return address?.scheme === this.#origin?.scheme && address?.place === this.#origin?.place
  }

  #decide(decision: PolicyDecision, type: number): boolean {
    const { PolicyDecisionType, NavigationType } = WebKit2
    if (this.opener) return false
    if (type === PolicyDecisionType.NAVIGATION_ACTION) {
      const action = (decision as NavigationPolicyDecision).get_navigation_action()
      const byUser = [NavigationType.LINK_CLICKED, NavigationType.FORM_SUBMITTED].includes(action.get_navigation_type())
      if (byUser && !this.#isOwn(action.get_request().get_uri())) {
        decision.ignore()
        return true
      }
    }
    // Only here can the page itself be told from the frames in it, which may show other sites.
    if (type === PolicyDecisionType.RESPONSE) {
      const response = decision as ResponsePolicyDecision
      if (response.is_main_frame_main_resource() && !this.#isOwn(response.get_request().get_uri())) {
        decision.ignore()
        return true
      }
    }
    return false
  }

  /** Asked for by links and by scripts; the policy above hears of links alone. */
  #openPopup(url: string): WebView | null {
    if (this.opener || !urlHostMatches(url, rules.popupHosts)) {
      this.events.linkRefused(url)
      return null
    }
    const page = new Page(this.events, this)
    this.events.popup(page)
    return page.view
  }
}
