export interface KnownApp {
  name: string
  /** macOS bundle identifiers. */
  bundleIds: readonly string[]
  /** Names of the application and its processes on any system, in lower case. */
  aliases: readonly string[]
  /** Colour of its letter badge. */
  bg: string
  /** Colour of the letter, white when absent. */
  fg?: string
  browser?: boolean
}

function app(
  name: string,
  bundleIds: readonly string[],
  bg: string,
  { aliases = [], ...rest }: Partial<Pick<KnownApp, 'aliases' | 'fg' | 'browser'>> = {},
): KnownApp {
  return { name, bundleIds, aliases: [name.toLowerCase(), ...aliases], bg, ...rest }
}

/** Applications that people copy from most. */
export const KNOWN_APPS: readonly KnownApp[] = [
  app('Claude', ['com.anthropic.claudefordesktop'], '#D97757'),
  app('ChatGPT', ['com.openai.chat'], '#10A37F'),
  app(
    'Google Chrome',
    ['com.google.Chrome', 'com.google.Chrome.beta', 'com.google.Chrome.dev', 'com.google.Chrome.canary'],
    '#4285F4',
    { aliases: ['chrome', 'google-chrome', 'google chrome canary'], browser: true },
  ),
  app('Chromium', ['org.chromium.Chromium'], '#4587F3', { aliases: ['chromium-browser'], browser: true }),
  app('Safari', ['com.apple.Safari', 'com.apple.SafariTechnologyPreview'], '#1B8CF5', {
    aliases: ['safari technology preview'],
    browser: true,
  }),
  app('Firefox', ['org.mozilla.firefox', 'org.mozilla.firefoxdeveloperedition', 'org.mozilla.nightly'], '#FF7139', {
    aliases: ['firefox developer edition', 'firefox-esr'],
    browser: true,
  }),
  app('Arc', ['company.thebrowser.Browser'], '#3139FB', { browser: true }),
  app('Brave', ['com.brave.Browser', 'com.brave.Browser.beta', 'com.brave.Browser.nightly'], '#FB542B', {
    aliases: ['brave browser'],
    browser: true,
  }),
  app(
    'Microsoft Edge',
    [
      'com.microsoft.edgemac',
      'com.microsoft.edgemac.Beta',
      'com.microsoft.edgemac.Dev',
      'com.microsoft.edgemac.Canary',
    ],
    '#0C7BD8',
    { aliases: ['msedge', 'edge'], browser: true },
  ),
  app('Vivaldi', ['com.vivaldi.Vivaldi'], '#EF3939', { browser: true }),
  app('Opera', ['com.operasoftware.Opera'], '#FF1B2D', { browser: true }),
  app('Slack', ['com.tinyspeck.slackmacgap'], '#4A154B'),
  app('Discord', ['com.hnc.Discord'], '#5865F2'),
  app('Notion', ['notion.id'], '#191919'),
  app('Figma', ['com.figma.Desktop'], '#F24E1E'),
  app('Visual Studio Code', ['com.microsoft.VSCode', 'com.microsoft.VSCodeInsiders'], '#007ACC', {
    aliases: ['code', 'vscode', 'code - insiders'],
  }),
  app('Cursor', ['com.todesktop.230313mzl4w4u92'], '#14120B'),
  app('Xcode', ['com.apple.dt.Xcode'], '#147EFB'),
  app('Terminal', ['com.apple.Terminal'], '#2B2B2B', { aliases: ['windowsterminal', 'gnome-terminal', 'konsole'] }),
  app('iTerm', ['com.googlecode.iterm2'], '#1D1D1D', { aliases: ['iterm2'] }),
  app('Finder', ['com.apple.finder'], '#1E90FF', { aliases: ['explorer', 'file explorer', 'nautilus'] }),
  app('Mail', ['com.apple.mail'], '#1D8BF8'),
  app('Messages', ['com.apple.MobileSMS', 'com.apple.iChat'], '#34C759'),
  app('Notes', ['com.apple.Notes'], '#FFCC00', { fg: '#3A2E00' }),
  app('Preview', ['com.apple.Preview'], '#2F7BD9'),
  app('TextEdit', ['com.apple.TextEdit'], '#6E6E73', { aliases: ['notepad'] }),
  app('Pages', ['com.apple.iWork.Pages'], '#FF9500'),
  app('Numbers', ['com.apple.iWork.Numbers'], '#1FAE45'),
  app('Keynote', ['com.apple.iWork.Keynote'], '#0A84FF'),
  app('Microsoft Word', ['com.microsoft.Word'], '#185ABD', { aliases: ['word', 'winword'] }),
  app('Microsoft Excel', ['com.microsoft.Excel'], '#107C41', { aliases: ['excel'] }),
  app('Microsoft PowerPoint', ['com.microsoft.Powerpoint'], '#C43E1C', { aliases: ['powerpoint', 'powerpnt'] }),
  app('Microsoft Outlook', ['com.microsoft.Outlook'], '#0078D4', { aliases: ['outlook'] }),
  app('Microsoft Teams', ['com.microsoft.teams2', 'com.microsoft.teams'], '#5B5FC7', {
    aliases: ['teams', 'ms-teams'],
  }),
  app('Spotify', ['com.spotify.client'], '#1DB954', { fg: '#0A0A0A' }),
  app('zoom.us', ['us.zoom.xos'], '#0B5CFF', { aliases: ['zoom'] }),
  app('Linear', ['com.linear'], '#5E6AD2'),
  app('GitHub Desktop', ['com.github.GitHubClient'], '#24292F', { aliases: ['githubdesktop'] }),
  app('Telegram', ['ru.keepcoder.Telegram', 'com.tdesktop.Telegram'], '#26A5E4'),
  app('WhatsApp', ['net.whatsapp.WhatsApp', 'desktop.WhatsApp'], '#25D366', { fg: '#0A0A0A' }),
  app('Obsidian', ['md.obsidian'], '#7C3AED'),
  app('Postman', ['com.postmanlabs.mac'], '#FF6C37'),
  app('Adobe Photoshop', ['com.adobe.Photoshop'], '#001E36', { aliases: ['photoshop'], fg: '#31A8FF' }),
  app('Adobe Illustrator', ['com.adobe.illustrator'], '#330000', { aliases: ['illustrator'], fg: '#FF9A00' }),
  app('Vellumate', ['com.brennavik.vellumate'], '#C6F432', { fg: '#0A0A0A' }),
]

/** Names of sites by their host, without "www.". */
export const KNOWN_SITES: ReadonlyMap<string, string> = new Map([
  ['mail.google.com', 'Gmail'],
  ['docs.google.com', 'Google Docs'],
  ['drive.google.com', 'Google Drive'],
  ['calendar.google.com', 'Google Calendar'],
  ['meet.google.com', 'Google Meet'],
  ['google.com', 'Google'],
  ['github.com', 'GitHub'],
  ['gist.github.com', 'GitHub Gist'],
  ['gitlab.com', 'GitLab'],
  ['stackoverflow.com', 'Stack Overflow'],
  ['youtube.com', 'YouTube'],
  ['m.youtube.com', 'YouTube'],
  ['youtu.be', 'YouTube'],
  ['x.com', 'X'],
  ['twitter.com', 'X'],
  ['linkedin.com', 'LinkedIn'],
  ['reddit.com', 'Reddit'],
  ['old.reddit.com', 'Reddit'],
  ['claude.ai', 'Claude'],
  ['chatgpt.com', 'ChatGPT'],
  ['chat.openai.com', 'ChatGPT'],
  ['notion.so', 'Notion'],
  ['figma.com', 'Figma'],
  ['app.slack.com', 'Slack'],
  ['linear.app', 'Linear'],
  ['outlook.office.com', 'Outlook'],
  ['outlook.live.com', 'Outlook'],
  ['wikipedia.org', 'Wikipedia'],
  ['en.wikipedia.org', 'Wikipedia'],
  ['amazon.com', 'Amazon'],
  ['medium.com', 'Medium'],
  ['vercel.com', 'Vercel'],
  ['console.firebase.google.com', 'Firebase'],
  ['vellumate.com', 'Vellumate'],
])
