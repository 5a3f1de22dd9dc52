import { highlightCode } from './highlighting.ts'

addEventListener('message', ({ data: code }: MessageEvent<string>) => {
  postMessage({ code, highlighted: highlightCode(code) })
})
