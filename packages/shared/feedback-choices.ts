/** Where a new user heard of Vellumate. */
export const HEARD_ABOUT_OPTIONS = [
  { id: 'reddit', label: 'Reddit' },
  { id: 'google', label: 'Google search' },
  { id: 'friend', label: 'Friend or colleague' },
  { id: 'youtube', label: 'YouTube' },
  { id: 'x', label: 'X / Twitter' },
  { id: 'hacker_news', label: 'Hacker News' },
  { id: 'product_hunt', label: 'Product Hunt' },
  { id: 'ai_assistant', label: 'AI assistant (ChatGPT etc.)' },
  { id: 'other', label: 'Other' },
] as const

/** Characters of the free text beside the choice. */
export const HEARD_ABOUT_DETAIL_MAX = 200

/** What a message to us is about, in the form's order. */
export const FEEDBACK_CATEGORY_LABELS = {
  feature: 'Feature request',
  bug: 'Bug report',
  improvement: 'Improvement',
  question: 'Question',
  other: 'Other',
} as const
