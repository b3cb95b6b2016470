/*
 * Loads the shared styles and two modules for their effects alone, then draws the application
 * inside a boundary into #root.
 */
import '../shared/tokens.css'
import '../shared/recipes.css'
import '../shared/copying.ts'
import './lib/player/handle.ts'
import { createRoot } from 'react-dom/client'
import { App } from './App.tsx'
import { Boundary } from './components/layout/Boundary.tsx'

const root = document.getElementById('root')
if (!root) throw new Error('The page has no #root element.')
createRoot(root).render(
  <Boundary part="DuvevOV">
    <App />
  </Boundary>,
)
