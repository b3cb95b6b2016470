/*
 * Ties the names of AI functions to their request channels, in two groups without state or logic.
 */
import { request } from './members.ts'

export const ai = {
  dispatch: request('ai:dispatch'),
  cancel: request('ai:cancel'),
  enhance: request('ai:enhance'),
  optimizePrompt: request('ai:optimizePrompt'),
}

/**
 * These channels begin with `agent:`, like most of the `agents` group in agents.ts, so a new name
 * has to be unique across both.
 */
export const trackB = {
  detectPlatform: request('agent:detectPlatform'),
  executePlatformTask: request('agent:executePlatformTask'),
  routeTask: request('agent:routeTask'),
  detectImageIntent: request('agent:detectImageIntent'),
  generateImage: request('agent:generateImage'),
  detectAudioIntent: request('agent:detectAudioIntent'),
  generateAudio: request('agent:generateAudio'),
  draftGenerationPrompt: request('agent:draftGenerationPrompt'),
  detectVideoIntent: request('agent:detectVideoIntent'),
  generateVideo: request('agent:generateVideo'),
}
