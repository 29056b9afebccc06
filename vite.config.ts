import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'

/**
 * The window opens the page from a file address, where browsers refuse module scripts and anything marked as
 * cross-origin: the built page has one classic deferred script and its style sheet.
 */
const forFileAddress: Plugin = {
  name: 'for-file-address',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler: (html) => html.replaceAll(' crossorigin', '').replaceAll('<script type="module"', '<script defer'),
  },
}

/** The development server puts small scripts of its own into the page, which the shipped page's policy would refuse. */
const withoutPolicy: Plugin = {
  name: 'without-policy',
  apply: 'serve',
  transformIndexHtml: (html) => html.replace(/<meta[^>]*Content-Security-Policy[^>]*>/i, ''),
}

export default defineConfig({
  root: 'src/ui',
  base: './',
  plugins: [react(), forFileAddress, withoutPolicy],
  server: { host: '127.0.0.1', port: 5173, strictPort: true },
  build: {
    outDir: '../../dist',
    emptyOutDir: true,
    target: 'chrome119',
    modulePreload: false,
    // The page's policy takes fonts only from files.
    assetsInlineLimit: 0,
    cssCodeSplit: false,
    rolldownOptions: {
      output: {
        format: 'iife',
        codeSplitting: false,
        entryFileNames: 'page.js',
        assetFileNames: '[name][extname]',
      },
    },
  },
})
