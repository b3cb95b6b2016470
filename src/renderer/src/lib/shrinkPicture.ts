/** The width of stored pictures, which is twice the largest at which they are shown. */
const WIDTH = 256

/** The most characters of a picture. Records with longer ones take noticeably longer to read. */
const MOST = 100_000

export const isLargePicture = (address: string): boolean => address.length > MOST

/**
 * Makes a picture small enough for a record; large ones become square. It is given as a data address. Rejects if it
 * isn't a picture.
 */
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
