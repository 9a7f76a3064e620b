import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

// tools/build-pages.ts chooses what is built, and where the output goes.
export default defineConfig({
  plugins: [react()],
  base: '/',
  publicDir: false,
  build: {
    target: 'esnext',
    // A page fetches all of its scripts at once. Otherwise each would wait for the script that imports it.
    modulePreload: { polyfill: false },
    assetsInlineLimit: 4096,
    reportCompressedSize: false,
    chunkSizeWarningLimit: 2000,
  },
})
