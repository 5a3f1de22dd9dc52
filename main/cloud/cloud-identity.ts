import type { Auth, Persistence, User } from 'firebase/auth'
import type * as ClientLibrary from './client-library.ts'
import { asCloudError, asProofError } from './cloud-failures.ts'
import { CloudError, type CloudIdentity, type CloudUser } from './cloud.ts'

/** Where the client library keeps its signed-in user. The values hold credentials. */
export interface KeptValues {
  get(key: string): unknown
  set(key: string, value: unknown): void
  remove(key: string): void
}

export function keepInMemory(): KeptValues {
  const values = new Map<string, unknown>()
  return {
    get: (key) => values.get(key),
    set: (key, value) => void values.set(key, value),
    remove: (key) => void values.delete(key),
  }
}

interface KeptSignIn {
  persistence: Persistence
  /** Makes the library take the kept user over, without asking the cloud. */
  show(): Promise<void>
}

/** Keys end in the name of the app, which is another one each time that a cloud is made. */
const lasting = (key: string) => key.replace(/:[^:]*$/, '')

/**
 * The library makes one instance of a class for the whole process, so each cloud gets a class of its own. A user that it
 * finds while it starts is looked up in the cloud first: that takes half a minute where no answer comes, and any fault of
 * the service signs the user out. So nothing is found there until `show`.
 */
function keptSignIn(kept: KeptValues): KeptSignIn {
  const listeners = new Set<() => unknown>()
  let isShown = false
  const persistence = class {
    static readonly type = 'LOCAL'
    readonly type = 'LOCAL'
    readonly _shouldAllowMigration = false
    async _isAvailable() {
      return true
    }
    async _set(key: string, value: unknown) {
      kept.set(lasting(key), value)
    }
    async _get(key: string) {
      return (isShown && kept.get(lasting(key))) || null
    }
    async _remove(key: string) {
      if (isShown) kept.remove(lasting(key))
    }
    _addListener(_key: string, listener: () => unknown) {
      listeners.add(listener)
    }
    _removeListener(_key: string, listener: () => unknown) {
      listeners.delete(listener)
    }
  }
  return {
    persistence,
    async show() {
      isShown = true
      await Promise.all([...listeners].map((listener) => listener()))
    },
  }
}

const asCloudUser = (user: User): CloudUser => ({
  uid: user.uid,
  email: user.email ?? '',
  displayName: user.displayName,
  photoURL: user.photoURL,
  hasPassword: user.providerData.some(({ providerId }) => providerId === 'password'),
})

interface IdentityConnection {
  identity: CloudIdentity
  /** Resolves when the kept sign-in has been read. */
  ready: Promise<void>
}

export function connectIdentity(
  library: typeof ClientLibrary,
  open: (persistence: Persistence) => Auth,
  kept: KeptValues,
): IdentityConnection {
  const { persistence, show } = keptSignIn(kept)
  const auth = open(persistence)
  const key = `firebase:authUser:${auth.config.apiKey}:${auth.name}`
  const userListeners = new Set<(user: CloudUser | null) => void>()
  /** An adopted user is announced when its profile is there. */
  let isAdopting = false

  const currentUser = () => auth.currentUser && asCloudUser(auth.currentUser)
  let announced = 'null'
  const tokenListeners = new Set<(refreshToken: string) => void>()
  let announcedToken: string | undefined
  /** The library tells of changes some moments later than the operation that made them has ended. */
  const announce = () => {
    if (isAdopting) return
    const refreshToken = auth.currentUser?.refreshToken
    if (refreshToken && refreshToken !== announcedToken) for (const listener of tokenListeners) listener(refreshToken)
    announcedToken = refreshToken
    const user = currentUser()
    if (JSON.stringify(user) === announced) return
    announced = JSON.stringify(user)
    for (const listener of userListeners) listener(user)
  }
  const start = async () => {
    await auth.authStateReady()
    await show().catch((error: Error) => console.warn('[auth] the kept session cannot be read:', error.message))
    announce()
    library.onIdTokenChanged(auth, announce)
    // The profile may have changed elsewhere. Nothing waits for it.
    auth.currentUser?.reload().then(announce, () => {})
  }

  const signedIn = () => {
    if (!auth.currentUser) throw new CloudError('unauthenticated', 'Sign in first.')
    return auth.currentUser
  }
  const attempt = async <T>(work: () => Promise<T>): Promise<T> => {
    try {
      return await work()
    } catch (error) {
      throw asCloudError(error)
    }
  }
  const signInBy = (work: () => Promise<{ user: User }>) =>
    attempt(async () => {
      const { user } = await work()
      announce()
      return asCloudUser(user)
    })
  const prove = async (user: User, password: string) => {
    const credential = library.EmailAuthProvider.credential(user.email ?? '', password)
    await library.reauthenticateWithCredential(user, credential).catch((error: unknown) => {
      throw asProofError(error)
    })
  }

  const identity: CloudIdentity = {
    get user() {
      return currentUser()
    },
    onUser(listener) {
      userListeners.add(listener)
      listener(currentUser())
      return () => userListeners.delete(listener)
    },
    onRefreshToken(listener) {
      tokenListeners.add(listener)
      if (auth.currentUser) listener(auth.currentUser.refreshToken)
      return () => tokenListeners.delete(listener)
    },
    signIn: (email, password) => signInBy(() => library.signInWithEmailAndPassword(auth, email, password)),
    signUp: (email, password) => signInBy(() => library.createUserWithEmailAndPassword(auth, email, password)),
    signInWithGoogle: (idToken, accessToken) =>
      signInBy(() =>
        library.signInWithCredential(auth, library.GoogleAuthProvider.credential(idToken, accessToken || null)),
      ),
    signInWithApple: (idToken, rawNonce) =>
      signInBy(() =>
        library.signInWithCredential(auth, new library.OAuthProvider('apple.com').credential({ idToken, rawNonce })),
      ),
    adopt: ({ uid, email, refreshToken, idToken = null, expiresAt = 0 }) =>
      attempt(async () => {
        isAdopting = true
        try {
          const stsTokenManager = { refreshToken, accessToken: idToken, expirationTime: expiresAt }
          kept.set(lasting(key), {
            uid,
            email,
            emailVerified: false,
            isAnonymous: false,
            providerData: [],
            stsTokenManager,
          })
          await show()
          await auth.currentUser?.reload().catch(() => null)
        } finally {
          isAdopting = false
          announce()
        }
      }),
    changePassword: (currentPassword, newPassword) =>
      attempt(async () => {
        const user = signedIn()
        await prove(user, currentPassword)
        await library.updatePassword(user, newPassword)
        announce()
      }),
    reauthenticate: (password) => attempt(() => prove(signedIn(), password)),
    signOut: () =>
      attempt(async () => {
        await library.signOut(auth)
        announce()
      }),
    idToken: ({ refresh = false } = {}) => attempt(() => signedIn().getIdToken(refresh)),
  }
  return { identity, ready: start() }
}
