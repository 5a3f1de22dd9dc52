/** Set by the command of an installed package. */
export const installedCommand = (): string | undefined => process.env.VELLUMATE_COMMAND

/** What starts this program again. An AppImage stands at another place each time it runs. */
export function launchCommand(): string[] {
  const whole = installedCommand() ?? process.env.APPIMAGE
  return whole ? [whole] : [process.execPath, ...process.execArgv, ...process.argv.slice(1, 2)]
}
