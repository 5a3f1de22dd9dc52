// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { movesWindow } from './drag-regions.ts'
import { MEDIA_ADDRESS, playableUrl } from './playable-url.ts'

it('moves the window by its region, not by the controls in it', () => {
  document.body.innerHTML = `<header data-window-drag><span id="title"></span><button><i id="icon"></i></button>
    <div draggable="true"><b id="card"></b></div></header><p id="outside"></p>`
  const moves = (id: string) => movesWindow(document.getElementById(id))
  expect([moves('title'), moves('icon'), moves('card'), moves('outside')]).toEqual([true, false, false, false])
})

it('plays clips over HTTP where the web view needs it', () => {
  expect(playableUrl('clip-media://play/1')).toBe('clip-media://play/1')
  Object.assign(globalThis, { [MEDIA_ADDRESS]: 'http://localhost:1/media/x/' })
  expect(playableUrl('clip-media://play/1')).toBe('http://localhost:1/media/x/play/1')
  expect(playableUrl('https://example.com/film')).toBe('https://example.com/film')
})
