import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

// What is built and where it goes is said by tools/build-pages.ts.
export default defineConfig({
  plugins: [react()],
  base: '/',
  publicDir: false,
  build: {
    target: 'esnext',
    // All scripts of a page are fetched at once, not each after the one that names it.
    modulePreload: { polyfill: false },
    assetsInlineLimit: 4096,
    reportCompressedSize: false,
    chunkSizeWarningLimit: 2000,
  },
})
