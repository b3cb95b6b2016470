/*
 * Mounts the cockpit's React tree into its page, and throws if the root element is absent.
 */
import '../shared/tokens.css'
import '../shared/recipes.css'
import '../shared/copying.ts'
import { createRoot } from 'react-dom/client'
import { CockpitApp } from './CockpitApp.tsx'

const root = document.getElementById('cockpit-root')
if (!root) throw new Error('The page has no #cockpit-root element.')
createRoot(root).render(<CockpitApp />)
