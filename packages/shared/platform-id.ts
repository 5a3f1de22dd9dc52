/** The operating systems that Vellumate runs on, by Node's names. */
export type PlatformId = 'darwin' | 'win32' | 'linux'
