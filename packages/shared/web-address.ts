/** What our rules read of a parsed address. Node and browsers both bring the parser, their types differ. */
export interface ParsedUrl {
  readonly href: string
  /** With its colon: "https:". */
  readonly protocol: string
  readonly hostname: string
  readonly pathname: string
  readonly searchParams: { get(name: string): string | null }
}

const { URL, URLSearchParams } = globalThis as unknown as {
  URL: new (value: string) => ParsedUrl
  URLSearchParams: new (fields: Record<string, string>) => { toString(): string }
}

export function parseUrl(value: string): ParsedUrl | null {
  try {
    return new URL(value)
  } catch {
    return null
  }
}

/** The fields as a form query, in their order: spaces become "+". */
export function formQuery(fields: Record<string, string>): string {
  return new URLSearchParams(fields).toString()
}

/** A host name as sites are compared: in lower case and without "www.". */
export function normalizeHost(hostname: string): string {
  return hostname.toLowerCase().replace(/^www\./, '')
}
