import { spawn } from 'node:child_process'

/**
 * Starts an X server without a screen, with a window manager on it; returns its name and how to end both. Unless given a
 * name, it takes a free one.
 */
export async function startVirtualDisplay(size = '1920x1080', name) {
  // Without "-noreset" the server starts afresh whenever its last program leaves, and takes a new one down with it.
  const options = ['-displayfd', '3', '-screen', '0', `${size}x24`, '-nolisten', 'tcp', '-noreset']
  const server = spawn('Xvfb', name ? [name, ...options] : options, {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const display = await new Promise((resolve, reject) => {
    server.once('error', reject)
    server.once('exit', () => reject(new Error('Xvfb did not start')))
    server.stdio[3].once('data', (number) => resolve(`:${String(number).trim()}`))
  })
  const windowManager = spawn('openbox', ['--sm-disable'], {
    stdio: 'ignore',
    env: { ...process.env, DISPLAY: display },
  })
  windowManager.on('error', () => console.error('openbox is missing: windows run without a window manager.'))
  return {
    display,
    stop() {
      windowManager.kill()
      server.kill()
    },
  }
}

/** Starts a session bus, which programs reach by its address; where nobody has logged in there is none. */
export async function startSessionBus() {
  const daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const address = await new Promise((resolve, reject) => {
    daemon.once('error', reject)
    daemon.once('exit', () => reject(new Error('dbus-daemon did not start')))
    daemon.stdout.once('data', (line) => resolve(String(line).trim()))
  })
  return { address, stop: () => void daemon.kill() }
}
