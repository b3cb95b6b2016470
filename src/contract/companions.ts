/** By file name of the companion program: the command that builds it, with paths as its system writes them. */
const COMMANDS = {
  'tvk-dispatch': 'native/tvk-dispatch/build.sh',
  'tvk-uia.exe': 'native\\tvk-uia-win\\build.cmd',
  'tvk-hello.exe': 'native\\tvk-hello-win\\build.cmd',
  'tvk-audiotap': 'native/tvk-audiotap/build.sh',
  'tvk-audiotap.exe': 'native\\tvk-audiotap-win\\build.cmd',
  'whisper-cli': 'node native/whisper-cli/build.mjs',
} as const

/** Says how to build a companion program that is missing or damaged. It can't be reinstalled. */
export const howToBuild = (program: keyof typeof COMMANDS): string =>
  `To build it, run this in DuvevOV’s folder: ${COMMANDS[program]}`

/** The program that records the sound of a call. */
export const audioTap = (platform: string) => (platform === 'win32' ? 'tvk-audiotap.exe' : 'tvk-audiotap')
