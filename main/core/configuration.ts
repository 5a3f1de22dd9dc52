import { webSitePage } from '../../packages/shared/app-constants.ts'

/**
 * Every outside address and key that a deployment chooses. What is empty or null is not configured, and nothing is
 * sent there. Addresses that pages need too stand in packages/shared: app-constants.ts, youtube-links.ts, maps-links.ts.
 */

export interface BackendConfiguration {
  apiKey: string
  authDomain: string
  projectId: string
  storageBucket: string
  messagingSenderId: string
  appId: string
}

/** What a deployment builds in; the environment goes before it. */
const BUILT_IN_BACKEND: BackendConfiguration = {
  apiKey: '',
  authDomain: '',
  projectId: '',
  storageBucket: '',
  messagingSenderId: '',
  appId: '',
}

const RELEASE_FEED_URL: string | null = null

const { env } = process

/**
 * "host:port" of a stand-in that answers for every service of the backend, for tests and for trying things out
 * (`npm run cloud`). Nothing is sent to the real services then.
 */
export const CLOUD_STAND_IN: string | null = env.VELLUMATE_CLOUD_STAND_IN || null

/** A stand-in takes these; it needs no project of anyone's. */
export const STAND_IN_BACKEND: BackendConfiguration = {
  apiKey: 'stand-in',
  authDomain: '',
  projectId: 'stand-in',
  storageBucket: 'stand-in',
  messagingSenderId: '',
  appId: 'stand-in',
}

const configured: BackendConfiguration = {
  apiKey: env.FIREBASE_API_KEY || BUILT_IN_BACKEND.apiKey,
  authDomain: env.FIREBASE_AUTH_DOMAIN || BUILT_IN_BACKEND.authDomain,
  projectId: env.FIREBASE_PROJECT_ID || BUILT_IN_BACKEND.projectId,
  storageBucket: env.FIREBASE_STORAGE_BUCKET || BUILT_IN_BACKEND.storageBucket,
  messagingSenderId: env.FIREBASE_MESSAGING_SENDER_ID || BUILT_IN_BACKEND.messagingSenderId,
  appId: env.FIREBASE_APP_ID || BUILT_IN_BACKEND.appId,
}

export const FIREBASE_CONFIG: Readonly<BackendConfiguration> = CLOUD_STAND_IN ? STAND_IN_BACKEND : configured

export const isBackendConfigured = Boolean(FIREBASE_CONFIG.apiKey && FIREBASE_CONFIG.projectId)

/** How Google knows this program; accounts can be used with Google only where a deployment has an id of its own. */
export const GOOGLE_CLIENT_ID = env.GOOGLE_CLIENT_ID || (CLOUD_STAND_IN ? 'stand-in' : '')

/** Google wants it of installed programs too, though it cannot be secret there. */
export const GOOGLE_CLIENT_SECRET = env.GOOGLE_CLIENT_SECRET || ''

export const googleAddresses = (standIn: string | null) =>
  standIn
    ? { consent: `http://${standIn}/google/consent`, tokens: `http://${standIn}/google/tokens` }
    : { consent: 'https://accounts.google.com/o/oauth2/v2/auth', tokens: 'https://oauth2.googleapis.com/token' }

export const isGoogleSignInConfigured = isBackendConfigured && GOOGLE_CLIENT_ID !== ''

const BACKEND_REGION = 'us-central1'

/** Where the backend's functions are called, each by its name behind this. */
export const functionsUrl = (projectId: string, standIn: string | null) =>
  standIn
    ? `http://${standIn}/${projectId}/${BACKEND_REGION}`
    : `https://${BACKEND_REGION}-${projectId}.cloudfunctions.net`
export const FUNCTIONS_URL = functionsUrl(FIREBASE_CONFIG.projectId, CLOUD_STAND_IN)

/** Clips with more characters than this are large to cloud sync. */
export const LARGE_CONTENT_THRESHOLD = 100_000

/** Exchanges a refresh token for a new session. */
export const sessionTokenUrl = (standIn: string | null) =>
  `${standIn ? `http://${standIn}/` : 'https://'}securetoken.googleapis.com/v1/token`

/** Takes large files in pieces. */
export const storageUploadUrl = (bucket: string, standIn: string | null) =>
  `${standIn ? `http://${standIn}` : 'https://firebasestorage.googleapis.com'}/v0/b/${bucket}/o`

/** Pages that may open in a window of the program, because signing in needs them there. */
export const SIGN_IN_HOSTS: readonly string[] = [
  FIREBASE_CONFIG.authDomain,
  'accounts.google.com',
  'appleid.apple.com',
].filter(Boolean)

export const USAGE_COLLECTOR_URL = 'https://www.google-analytics.com/mp/collect'

/** Takes crash reports in place of the backend. */
export const CRASH_ENDPOINT: string | null = env.VELLUMATE_CRASH_ENDPOINT || null

/** Where the updater finds releases. */
export const UPDATE_FEED_URL: string | null = env.VELLUMATE_FEED_URL || RELEASE_FEED_URL

/** Describes the newest release for programs that cannot update themselves. */
export const UPDATE_MANIFEST_URL: string | null = env.VELLUMATE_UPDATE_URL || webSitePage('/downloads/latest.json')

/** The page that opens share links; null where there is none. */
export const SHARE_LINK_BASE_URL: string | null =
  env.VELLUMATE_SHARE_URL || webSitePage('/s/') || (CLOUD_STAND_IN ? 'https://stand-in.invalid/s/' : null)

/** What a phone opens that scans a QR code to link a device; the link itself stands behind its "#". */
export const QR_LINK_WEB_URL: string = env.VELLUMATE_LINK_URL || webSitePage('/link') || 'vellumate://link'
