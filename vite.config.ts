import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url))

export default defineConfig({
  root: at('pages'),
  // The pages are served at any port and, at worst, read from their folder.
  base: './',
  plugins: [react()],
  build: {
    outDir: at('build/pages'),
    emptyOutDir: true,
    target: ['chrome123', 'safari17.5'],
    assetsInlineLimit: 4096,
    chunkSizeWarningLimit: 1500,
  },
})
