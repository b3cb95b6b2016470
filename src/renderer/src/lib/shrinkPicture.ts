/** Twice as wide as it is drawn anywhere. */
const WIDTH = 256

/** Above this many characters each look at the records that hold such a picture takes longer. */
const MOST = 100_000

export const isLargePicture = (address: string): boolean => address.length > MOST

/** A picture, given as a data address, in a size for a record: large ones become square. Rejects what is none. */
export async function shrinkPicture(address: string): Promise<string> {
  const picture = new Image()
  picture.src = address
  await picture.decode()
  if (!isLargePicture(address)) return address

  const canvas = document.createElement('canvas')
  canvas.width = WIDTH
  canvas.height = WIDTH
  const { naturalWidth: width, naturalHeight: height } = picture
  const side = Math.min(width, height)
  canvas
    .getContext('2d')
    ?.drawImage(picture, (width - side) / 2, (height - side) / 2, side, side, 0, 0, WIDTH, WIDTH)
  return canvas.toDataURL('image/webp', 0.9)
}
