/*
 * Pins the path labels and the platform fallback to exact strings, passing each platform
 * explicitly.
 */
import { expect, test } from 'vitest'
import { currentPlatform, workspaceArtifactsPathLabel, workspaceLocationLabel } from './platform.ts'

test('a page without its bridge reads as macOS', () => {
  expect(currentPlatform()).toBe('darwin')
})

test('paths are written as their root is, whatever the platform', () => {
  // Without a backslash in the root, `/` joins the parts, even for `win32`.
  expect(workspaceArtifactsPathLabel('D:/Work', false, 'win32')).toBe('D:/Work/workspace/artifacts/')
  expect(workspaceArtifactsPathLabel('D:\\Work', false, 'darwin')).toBe('D:\\Work\\workspace\\artifacts\\')
  // An empty root counts as none, like null, so here the platform decides.
  expect(workspaceArtifactsPathLabel('', false, 'win32')).toBe('workspace\\artifacts\\')
  expect(workspaceArtifactsPathLabel(null, false, 'linux')).toBe('~/DuvevOV/workspace/artifacts/')
  // The project scope is checked first, so the root is ignored.
  expect(workspaceArtifactsPathLabel('D:\\Work', true, 'win32')).toBe(
    'workspace/artifacts/ (scoped to active project)',
  )
  expect(workspaceLocationLabel('D:\\Work', 'win32')).toBe('D:\\Work\\')
})
