/*
 * Checks which picture a request to animate something means, judged by its wording. The table asks
 * everything as the agent Otto and compares the task text of the picture found; the last test asks
 * as Mira, who has made none.
 */
import { expect, test } from 'vitest'
import { pictureMeant } from './picture.ts'

/** The newest first. */
const PICTURES = [
  ['Vera', 'A lamp in soft light'],
  ['Vera', 'Draw our new logo'],
  ['Otto', 'A flyer for the new shop'],
  ['Otto', 'Make a picture of a red fox'],
].map(([agentName = '', taskText = '']) => ({ agentName, taskText, agentId: agentName }))

/**
 * These names go by position, so they must change along with the order of `PICTURES`.
 */
const [LAMP, LOGO, FLYER, FOX] = PICTURES.map(({ taskText }) => taskText)
/**
 * The two differ for `withDetails`: null makes it refuse the request, while undefined lets it go
 * on without a picture.
 */
const NOT_THERE = null
const NONE = undefined

// Otto's newest picture is the flyer, so “this” means the flyer although Vera's lamp is newer.
// “Vera’s picture” means her newest, the lamp.
test.each([
  ['Otto, animate our new logo', LOGO],
  ['Make our logo spin, in soft light', LOGO],
  ['Animate the drawing of the fox', FOX],
  ['Animate the fox, 5 seconds', FOX],
  ['Bring the red fox to life', FOX],
  ['Otto, animate Vera’s picture', LAMP],
  ['Animate this in soft light', FLYER],
  ['Turn the image into a video with soft light', FLYER],
  ['Bring this picture to life', FLYER],
  ['Make a video from my photo', FLYER],
  ['Otto, animate our icon', FLYER],
  ['Make a video from the photo', FLYER],
  ['Animate the people in the photo', FLYER],
  ['Zoom slowly into the picture', FLYER],
  ['A slow pan, based on the photo', FLYER],
  ['From the photo, make a short clip', FLYER],
  ['Make it snow in the photo', FLYER],
  ['Add snow to the photo', FLYER],
  ['Start with the photo, then zoom out', FLYER],
  ['The shop is open. Convert the image to video', FLYER],
  ['Make a video where the camera slowly circles the photo', FLYER],
  ['A 5-second video showing the photo from all sides', FLYER],
  ['A short vertical reel showing the photo', FLYER],
  ['Make a video where the first frame is the photo', FLYER],
  ['Make a video where a drone flies around the photo', FLYER],
  ['The girl looks at the photo, then cries', NONE],
  ['Make a clip where a man tears the photo in two', NONE],
  ['A woman holding the photo, crying', NONE],
  ['A video of a man who burns the old picture of his wife', NONE],
  ['A red fox runs through the snow', NONE],
  ['Animate a fox', NONE],
  ['Animate the sea at night', NONE],
  ['How to bring my fox back to life', NONE],
  ['An animated video of lamps', NONE],
  ['Make a video in which our logo appears', LOGO],
  ['Make a video of our photo studio', NONE],
  ['Make a video for the Icon Hotel', NONE],
])('“%s” is for %j', (request, expected) => {
  // `?.` turns null into undefined as well, so a row with `NONE` doesn't tell the two apart.
  expect(pictureMeant(request, PICTURES, 'Otto')?.taskText).toBe(expected)
})

test('where its agent has made no picture, the newest is meant, but not by another name', () => {
  const [wanted, named] = ['Animate this picture', 'Animate our icon'].map(request =>
    pictureMeant(request, PICTURES, 'Mira'),
  )
  // `named` is compared whole, without `?.`, so that only null passes. The lamp is expected
  // because it is the first in the list.
  expect([wanted?.taskText, named]).toEqual([LAMP, NOT_THERE])
  expect(pictureMeant('Animate this picture', [], 'Mira')).toBe(NOT_THERE)
})
