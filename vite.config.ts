import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

export default defineConfig({
  root: 'src/renderer',
  base: './',
  plugins: [react()],
  worker: { format: 'es' },
  build: {
    target: 'es2023',
    // the output folder lies outside the root, so emptying it has to be asked for
    emptyOutDir: true,
    assetsInlineLimit: 0,
    // lets the application name what a page loads before the page does
    manifest: true,
    chunkSizeWarningLimit: 4000,
    reportCompressedSize: false,
  },
})
