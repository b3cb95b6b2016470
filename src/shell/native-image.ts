import type { NativeImage } from 'electron'

export type Picture = Pick<NativeImage, 'toPNG' | 'toDataURL' | 'getSize' | 'isEmpty'>

/** A picture from PNG bytes, whose size stands at a fixed place in them. */
export function pictureFrom(png: Buffer): Picture {
  const isEmpty = png.length < 24
  return {
    toPNG: () => png,
    toDataURL: () => `data:image/png;base64,${png.toString('base64')}`,
    getSize: () =>
      isEmpty ? { width: 0, height: 0 } : { width: png.readUInt32BE(16), height: png.readUInt32BE(20) },
    isEmpty: () => isEmpty,
  }
}
