import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

// What is built and where it goes is said by tools/build-pages.ts.
export default defineConfig({
  plugins: [react()],
  base: '/',
  publicDir: false,
  build: {
    target: 'esnext',
    // The pages' policy allows no inline module scripts, and all files lie on this machine.
    modulePreload: false,
    assetsInlineLimit: 4096,
    reportCompressedSize: false,
    chunkSizeWarningLimit: 2000,
  },
})
