import type { BrowserInfo } from '../types.ts'

/** The browsers whose pages macOS lets other applications work with, by their bundle ids. */
const BROWSERS: Readonly<Record<string, BrowserInfo>> = {
  'com.google.chrome': { name: 'Google Chrome', family: 'chromium' },
  'com.google.chrome.canary': { name: 'Google Chrome Canary', family: 'chromium' },
  'com.brave.browser': { name: 'Brave Browser', family: 'chromium' },
  'com.microsoft.edgemac': { name: 'Microsoft Edge', family: 'chromium' },
  'com.vivaldi.vivaldi': { name: 'Vivaldi', family: 'chromium' },
  'company.thebrowser.browser': { name: 'Arc', family: 'chromium' },
  'com.apple.safari': { name: 'Safari', family: 'webkit' },
  'com.apple.safaritechnologypreview': { name: 'Safari Technology Preview', family: 'webkit' },
}

export const browserForBundleId = (bundleId: string | undefined): BrowserInfo | null =>
  BROWSERS[bundleId?.toLowerCase() ?? ''] ?? null

export const browserNamed = (name: string): BrowserInfo | undefined =>
  Object.values(BROWSERS).find(browser => browser.name === name)
