/** What a failure says to the user, who may not be told anything by it. */
export const shownText = (error: unknown, otherwise: string): string =>
  (error instanceof Error && error.message) || otherwise
