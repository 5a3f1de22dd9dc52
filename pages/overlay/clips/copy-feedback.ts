import { useAppStore } from '../../store/app-store.ts'

let audio: AudioContext | undefined

/** Two short tones: a copy was made. */
export function playBlip() {
  try {
    audio ??= new AudioContext()
    if (audio.state === 'suspended') void audio.resume()
    const tones = [
      { hertz: 880, delay: 0 },
      { hertz: 1320, delay: 0.07 },
    ]
    for (const { hertz, delay } of tones) {
      const start = audio.currentTime + delay
      const tone = audio.createOscillator()
      const volume = audio.createGain()
      tone.type = 'sine'
      tone.frequency.value = hertz
      volume.gain.setValueAtTime(0.0001, start)
      volume.gain.exponentialRampToValueAtTime(0.06, start + 0.01)
      volume.gain.exponentialRampToValueAtTime(0.0001, start + 0.12)
      tone.connect(volume).connect(audio.destination)
      tone.start(start)
      tone.stop(start + 0.14)
    }
  } catch {
    // A machine without sound has the toast.
  }
}

export function copyFeedback(message = 'Copied to clipboard') {
  const { settings, setToast } = useAppStore.getState()
  setToast({ message, durationMs: 1800 })
  if (settings?.copySound !== false) playBlip()
}
