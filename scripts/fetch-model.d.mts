export const modelFolder: string
export function isModelThere(folder?: string): boolean
export function fetchModel(where?: {
  folder?: string
  source?: string
  /** The SHA-256 of each file, by its name. */
  files?: Record<string, string>
}): Promise<void>
