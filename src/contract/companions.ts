/** By the companion program's file name, as its system writes paths. */
const COMMANDS = {
  'tvk-dispatch': 'native/tvk-dispatch/build.sh',
  'tvk-uia.exe': 'native\\tvk-uia-win\\build.cmd',
  'tvk-audiotap': 'native/tvk-audiotap/build.sh',
  'tvk-audiotap.exe': 'native\\tvk-audiotap-win\\build.cmd',
  'whisper-cli': 'node native/whisper-cli/build.mjs',
} as const

/** What to do where such a program is missing or damaged: nothing could be installed again. */
export const howToBuild = (program: keyof typeof COMMANDS): string =>
  `To build it, run this in DuvevOV’s folder: ${COMMANDS[program]}`

/** The program that captures a call's sound. */
export const audioTap = (platform: string) => (platform === 'win32' ? 'tvk-audiotap.exe' : 'tvk-audiotap')
