/** What starts this program again. An AppImage stands at another place each time it runs. */
export function launchCommand(): string[] {
  const image = process.env.APPIMAGE
  return image ? [image] : [process.execPath, ...process.execArgv, ...process.argv.slice(1, 2)]
}
