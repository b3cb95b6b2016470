/**
 * Gives the page `bare.ask()`, which forwards to the main process.
 */
const { contextBridge, ipcRenderer } = require('electron')

contextBridge.exposeInMainWorld('bare', { ask: () => ipcRenderer.invoke('ask') })
