/*
 * Paints an orb on a canvas, layer by layer, from the time passed, the mode and the look. Mode,
 * look and levels are only stored when set, and the next frame reads them. A frame first moves the
 * current envelope a step towards the mode's target, then gathers colour and measures in one
 * object that it passes to the layers. These draw around the canvas's centre and rely on their
 * order, as light is added up first and the core is laid over it. At most one animation loop runs;
 * in still mode, each start paints a single picture instead.
 */
import { ORB_OUTER_RING_FACTOR, ORB_VISUAL_BASE_FRACTION } from '../../../contract/overlay.ts'
import type { OrbMode } from './modes.ts'

export interface OrbProps {
  readonly accentColor: string
  readonly orbScale: number
  readonly glowIntensity: number
  readonly particleDensity: number
  /**
   * Drives more than the rings: the sweep and the particles' orbits are multiplied by it, too. At
   * 0 they stand still, while waves, ripples and the particles' swaying go on.
   */
  readonly ringSpeed: number
  /** How many rings are closed, from the outer one on: the microphone is open. */
  readonly closedRings: 0 | 1 | 2
}

export const DEFAULT_ORB_PROPS: OrbProps = {
  accentColor: '#00E5FF',
  orbScale: 1,
  glowIntensity: 1,
  particleDensity: 1,
  ringSpeed: 1,
  closedRings: 0,
}

/** How strongly each part of the picture is drawn. It glides from one mode's values to the next one's. */
interface Envelope {
  readonly glow: number
  /**
   * Speeds up the particles only. For the ticks and the dashed ring it sets the opacity, not the
   * speed.
   */
  readonly spin: number
  readonly energy: number
  readonly sweep: number
  /**
   * Sets the height and opacity of the waves, and the opacity of the ripples.
   */
  readonly wave: number
  /**
   * The strength of the second, warm halo and of the second wave. The rings for an open microphone
   * don't depend on it.
   */
  readonly amber: number
  readonly core: number
  readonly spread: number
}

/**
 * Eight numbers in a row: the compiler can't notice two that are swapped, so the order here has to
 * match every row of the table below.
 */
const envelope = (
  glow: number,
  spin: number,
  energy: number,
  sweep: number,
  wave: number,
  amber: number,
  core: number,
  spread: number,
): Envelope => ({ glow, spin, energy, sweep, wave, amber, core, spread })

/**
 * Values may exceed 1, as the glow of `ptt` does, but `energy` should not: at 1, the particles'
 * sway already brings the innermost from 1.15 to 1.05 radii, just outside the core.
 */
const TARGETS: Readonly<Record<OrbMode, Envelope>> = {
  idle: envelope(0.42, 0.16, 0.28, 0.12, 0, 0, 0.7, 0.6),
  thinking: envelope(0.82, 1, 1, 1, 0.14, 0, 0.85, 0.9),
  speaking: envelope(1, 0.45, 0.85, 0.22, 1, 0, 1, 1),
  ptt: envelope(1.18, 0.7, 1, 0.4, 1, 0.9, 1, 1),
  engaged: envelope(0.65, 0.4, 0.55, 0.25, 0, 0, 0.85, 0.8),
  meeting: envelope(0.6, 0.22, 0.45, 0.18, 0, 0.45, 0.85, 0.75),
}
const FIRST = envelope(0.4, 0.15, 0.28, 0.12, 0, 0, 0.7, 0.6)
/** How much of the way to its new value each part of the picture moves in one frame. */
const EASING = 0.07

const INNER_RING = 1.32
const TICKS = 48
const SWEEP_STROKES = 46
const WAVE_POINTS = 140
const MOST_PARTICLES = 220
const RIPPLE = { everyMs: 640, seconds: 1.15 }
const AMBER = '255, 145, 0'
const WHITE = '255, 255, 255'
const FULL = 2 * Math.PI
/**
 * As many as the bands that levelsOf returns. Further levels would not be drawn.
 */
const METER_BARS = 18

/**
 * Chosen once and never changed: a particle's place is calculated anew from these values and the
 * time, so no frame depends on the one before.
 */
interface Particle {
  readonly angle: number
  readonly angVel: number
  /**
   * From 0 to 1, a share of the belt around the core. The belt's width comes from the envelope's
   * `spread`.
   */
  readonly dist: number
  readonly radSpeed: number
  readonly phase: number
  readonly size: number
  readonly bright: number
}

const between = (least: number, most: number) => least + Math.random() * (most - least)

const createParticle = (): Particle => ({
  angle: between(0, FULL),
  angVel: between(0.12, 0.62) * (Math.random() < 0.5 ? -1 : 1),
  dist: Math.random(),
  radSpeed: between(1, 3),
  phase: between(0, FULL),
  size: between(0.5, 2.2),
  bright: Math.random(),
})

/** The red, green and blue of a colour such as "#00E5FF" or "#0EF", as CSS lists them. */
function rgbOf(color: string): string {
  const digits = (color || DEFAULT_ORB_PROPS.accentColor).replace('#', '')
  // Short colours have each digit doubled: "0EF" becomes "00EEFF", which gives "0, 238, 255". An
  // empty colour has already been replaced by the default one. Text that doesn't start with a
  // hexadecimal digit gives "0, 0, 0" instead of an error.
  const whole = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits
  const number = Number.parseInt(whole, 16)
  return [number >> 16, number >> 8, number].map(part => part & 255).join(', ')
}

/** What all layers of one frame are drawn with. Lengths are in the canvas's own pixels. */
interface Frame {
  readonly pen: CanvasRenderingContext2D
  readonly width: number
  readonly height: number
  /** The shorter side. */
  readonly side: number
  /** The core's radius. */
  readonly radius: number
  /** The usual line's width. */
  readonly line: number
  readonly seconds: number
  readonly accent: (opacity: number) => string
}

const amber = (opacity: number) => `rgba(${AMBER}, ${opacity})`
const white = (opacity: number) => `rgba(${WHITE}, ${opacity})`

/** Draws the orb on a canvas, and animates it between `start` and `stop`. */
export class OrbEngine {
  readonly #canvas: HTMLCanvasElement
  #meter: HTMLCanvasElement | undefined
  #levels: readonly number[] = []
  readonly #particles = Array.from({ length: MOST_PARTICLES }, createParticle)
  #mode: OrbMode = 'idle'
  #props = DEFAULT_ORB_PROPS
  #now = FIRST
  /** When each living ripple began. */
  #ripples: number[] = []
  #lastRipple = 0
  /**
   * Set by the first animated start and kept through `stop`, so the time in between counts as
   * passed when the orb moves again.
   */
  #begun: number | undefined
  #request: number | undefined
  #pixelRatio = 1
  #rateScale = 1
  #lastFrame = 0
  #isStill = false

  constructor(canvas: HTMLCanvasElement) {
    this.#canvas = canvas
    this.resize()
  }

  /** Has every frame draw the levels on a second canvas, too. */
  attachMeter(meter: HTMLCanvasElement): void {
    this.#meter = meter
  }

  /** The loudness of each band, from 0 to 1, the lowest first. */
  setMeterBands(levels: readonly number[] = []): void {
    this.#levels = levels
  }

  setMode(mode: OrbMode): void {
    this.#mode = mode
  }

  setProps(patch: Partial<OrbProps>): void {
    // Takes effect in the next frame without gliding, unlike a mode. A field given as undefined
    // replaces the old value, so leave out what is to stay.
    this.#props = { ...this.#props, ...patch }
  }

  /** How much of the frame rate the user wants, from 0 to 1. */
  setRateScale(k: number): void {
    this.#rateScale = Math.min(1, Math.max(0, k))
  }

  /** For those who want no motion: a picture of each mode, which every start draws once. */
  setStill(isStill: boolean): void {
    // A loop that is running has to end here, because `start` in still mode doesn't touch it.
    // Leaving still mode doesn't resume the motion: the caller must call `start`.
    if (isStill) this.stop()
    this.#isStill = isStill
  }

  start(): void {
    if (this.#isStill) {
      this.#draw(performance.now())
      return
    }
    // A second start must not begin a second loop, as `stop` could cancel only the one whose
    // request is remembered.
    if (this.#request !== undefined) return
    this.#begun ??= performance.now()
    const next = (time: number) => {
      // Asked for before the check below, so that the loop also goes on after a frame that is
      // skipped.
      this.#request = requestAnimationFrame(next)
      // The 2 ms allow for frames that come a little early. At 60 frames a second the limit is
      // 14.7 ms instead of 16.7; without the allowance, a screen of 60 Hz would lose frames at
      // random.
      if (time - this.#lastFrame < 1000 / this.#frameRate() - 2) return
      this.#lastFrame = time
      this.#draw(time)
    }
    this.#request = requestAnimationFrame(next)
  }

  stop(): void {
    if (this.#request !== undefined) cancelAnimationFrame(this.#request)
    this.#request = undefined
  }

  /** Fits the canvas to the size that it is shown at. */
  resize(): void {
    const { width, height } = this.#canvas.getBoundingClientRect()
    // A canvas that isn't laid out has no width. It keeps its former size until a later call.
    if (width === 0) return
    // Beyond 2, more pixels would cost drawing time: a canvas 300 pixels wide on a screen with
    // ratio 3 gets 600, not 900.
    this.#pixelRatio = Math.min(devicePixelRatio || 1, 2)
    this.#canvas.width = Math.round(width * this.#pixelRatio)
    this.#canvas.height = Math.round(height * this.#pixelRatio)
    // The new size has emptied the canvas, and it may be shown before the next frame comes.
    if (this.#request !== undefined) this.#draw(performance.now())
  }

  #frameRate(): number {
    const base = this.#mode === 'idle' ? 30 : 60
    // The wish for fewer frames at most halves the rate: `idle` runs at 15 to 30, the other modes
    // at 30 to 60.
    return Math.max(15, base * (0.5 + 0.5 * this.#rateScale))
  }

  #draw(time: number): void {
    const { width, height } = this.#canvas
    const pen = this.#canvas.getContext('2d')
    if (!pen || width === 0 || height === 0) return
    this.#ease()
    const side = Math.min(width, height)
    const rgb = rgbOf(this.#props.accentColor)
    const frame: Frame = {
      pen,
      width,
      height,
      side,
      radius: side * ORB_VISUAL_BASE_FRACTION * this.#props.orbScale,
      line: Math.max(1, 0.0016 * side),
      seconds: this.#isStill ? 0 : (time - (this.#begun ?? time)) / 1000,
      accent: opacity => `rgba(${rgb}, ${opacity})`,
    }
    // The canvas keeps its transformation between frames. Without this reset, each translation
    // below would add to the last, and the clearing would miss part of the picture.
    pen.setTransform(1, 0, 0, 1, 0, 0)
    pen.clearRect(0, 0, width, height)
    pen.translate(width / 2, height / 2)
    pen.globalCompositeOperation = 'lighter'
    this.#drawHalo(frame)
    this.#drawRings(frame)
    this.#drawSweep(frame)
    this.#drawParticles(frame)
    this.#drawRipples(frame, time)
    this.#drawWaves(frame)
    // From here on colours cover what lies beneath them instead of adding to it. Closed rings come
    // after the core and the glowing layers, so nothing brightens or hides their amber.
    pen.globalCompositeOperation = 'source-over'
    this.#drawCore(frame)
    this.#drawClosedRings(frame)
    this.#drawMeter(frame)
  }

  #ease(): void {
    const target = TARGETS[this.#mode]
    // A still picture is drawn just once, so it takes the target at once; gliding would leave it 7
    // % of the way there.
    if (this.#isStill) {
      this.#now = target
      this.#ripples = []
      return
    }
    // Each frame closes 7 % of the remaining gap. From `idle` to `speaking`, glow goes from 0.42
    // to 0.4606 in the first one. The steps count frames, not time, so a lower frame rate makes
    // the change slower.
    const eased = Object.entries(this.#now).map(([name, value]) => [
      name,
      value + (target[name as keyof Envelope] - value) * EASING,
    ])
    this.#now = Object.fromEntries(eased)
  }

  #drawHalo({ pen, width, height, side, radius, accent }: Frame): void {
    const { glow, amber: warmth } = this.#now
    const { glowIntensity } = this.#props
    const light = glow * glowIntensity
    const fill = (reach: number, stops: readonly Stop[]) => {
      pen.fillStyle = gradient(pen, 0.2 * radius, reach * side, stops)
      // Fills the whole canvas. Beyond the gradient's outer circle the last, fully transparent
      // stop goes on, so no edge shows.
      pen.fillRect(-width / 2, -height / 2, width, height)
    }
    fill(0.48, [
      [0, accent(0.42 * light)],
      [0.3, accent(0.18 * light)],
      [0.62, accent(0.05 * light)],
      [1, accent(0)],
    ])
    if (warmth <= 0.02) return
    fill(0.4, [
      [0, amber(0.16 * warmth * glowIntensity)],
      [0.5, amber(0.04 * warmth * glowIntensity)],
      [1, amber(0)],
    ])
  }

  #drawRings({ pen, radius, line, seconds, accent }: Frame): void {
    const { glow, spin } = this.#now
    const { ringSpeed } = this.#props
    pen.lineWidth = line
    pen.strokeStyle = accent(0.18 + 0.12 * glow)
    strokeCircle(pen, INNER_RING * radius)

    pen.strokeStyle = accent(0.28 + 0.35 * spin)
    pen.beginPath()
    // All 48 ticks share one path and one stroke. Every fourth is twice as long, which makes 12
    // long ones.
    for (let tick = 0; tick < TICKS; tick++) {
      const angle = 0.25 * seconds * ringSpeed + (tick * FULL) / TICKS
      const length = tick % 4 === 0 ? 0.07 : 0.035
      addRay(pen, angle, INNER_RING * radius, (INNER_RING + length) * radius)
    }
    pen.stroke()

    pen.strokeStyle = accent(0.1 + 0.2 * spin)
    pen.setLineDash([0.06 * radius, 0.1 * radius])
    strokeCircle(pen, ORB_OUTER_RING_FACTOR * radius, 0.4 * seconds * ringSpeed)
    // Dashes stay set on the canvas, and would break up the lines of the later layers.
    pen.setLineDash([])
  }

  #drawSweep({ pen, radius, line, seconds, accent }: Frame): void {
    const { sweep } = this.#now
    if (sweep <= 0.03) return
    pen.lineWidth = 1.4 * line
    // The strokes trail the first by 0.022 radians each, 0.99 in all, and fade towards the end. As
    // their opacities differ, each needs a path of its own.
    for (let stroke = 0; stroke < SWEEP_STROKES; stroke++) {
      pen.strokeStyle = accent((1 - stroke / SWEEP_STROKES) * 0.5 * sweep)
      pen.beginPath()
      const angle = 1.15 * seconds * this.#props.ringSpeed - 0.022 * stroke
      addRay(pen, angle, 1.34 * radius, ORB_OUTER_RING_FACTOR * radius)
      pen.stroke()
    }
  }

  #drawParticles({ pen, side, radius, seconds, accent }: Frame): void {
    const { energy, spin, spread } = this.#now
    const { particleDensity, ringSpeed } = this.#props
    // With a density of 1, `idle` shows round(52 * 0.78 + 8) = 49 particles and `thinking` 86.
    // Even a density of 0 leaves 8. Taking them from the front keeps the same ones in sight as the
    // number changes.
    const count = Math.min(MOST_PARTICLES, Math.round(52 * particleDensity * (0.5 + energy) + 8))
    for (const each of this.#particles.slice(0, count)) {
      const angle = each.angle + seconds * each.angVel * (0.3 + spin) * ringSpeed
      const sway = Math.sin(seconds * each.radSpeed + each.phase) * 0.1 * energy
      const distance = radius * (1.15 + each.dist * (0.55 + 0.95 * spread) + sway)
      // Sizes are meant for a canvas of 600 pixels and grow with its shorter side.
      const reach = (3 * each.size * (0.6 + 0.8 * energy) * side) / 600
      const opacity = (0.12 + 0.5 * energy) * (0.35 + 0.65 * each.bright)
      const [x, y] = [Math.cos(angle) * distance, Math.sin(angle) * distance]
      const light = pen.createRadialGradient(x, y, 0, x, y, reach)
      light.addColorStop(0, accent(opacity))
      light.addColorStop(1, accent(0))
      pen.fillStyle = light
      fillCircle(pen, reach, x, y)
    }
  }

  #drawRipples({ pen, radius, line, accent }: Frame, time: number): void {
    const isSounding = !this.#isStill && (this.#mode === 'speaking' || this.#mode === 'ptt')
    if (isSounding && time - this.#lastRipple > RIPPLE.everyMs) {
      this.#lastRipple = time
      this.#ripples.push(time)
    }
    // Drops ripples that are over before drawing, or their opacity would become negative. Those
    // begun earlier still run out after the mode has changed. With these times, at most two live
    // at once.
    this.#ripples = this.#ripples.filter(begun => time - begun <= RIPPLE.seconds * 1000)
    pen.lineWidth = 1.2 * line
    for (const begun of this.#ripples) {
      const age = (time - begun) / 1000
      pen.strokeStyle = accent((1 - age / RIPPLE.seconds) * 0.4 * this.#now.wave)
      strokeCircle(pen, radius * (1.15 + 1.7 * age))
    }
  }

  #drawWaves({ pen, radius, line, seconds, accent }: Frame): void {
    const { wave, amber: warmth } = this.#now
    if (wave <= 0.03) return
    const height = wave * 0.4 * radius * (0.55 + 0.45 * Math.abs(Math.sin(3.3 * seconds)))
    const outline = (base: number, phase: number) => {
      pen.beginPath()
      for (let point = 0; point <= WAVE_POINTS; point++) {
        const angle = (FULL * point) / WAVE_POINTS
        // The weights add up to 1, so the swing stays between -1 and 1. The factors of `angle`
        // must be whole numbers, or the outline would have a jump where it closes.
        const swing =
          0.55 * Math.sin(3 * angle + 3 * seconds + phase) +
          0.3 * Math.sin(6 * angle - 4 * seconds) +
          0.15 * Math.sin(11 * angle + 2 * seconds)
        const distance = base * radius + height * swing
        pen.lineTo(Math.cos(angle) * distance, Math.sin(angle) * distance)
      }
      pen.closePath()
      pen.stroke()
    }
    pen.lineWidth = 1.5 * line
    pen.strokeStyle = accent(0.6 * wave)
    outline(1.26, 0)
    if (warmth <= 0.05) return
    pen.strokeStyle = amber(0.5 * warmth)
    outline(1.42, 1.4)
  }

  #drawCore({ pen, radius, line, accent }: Frame): void {
    const { core, glow } = this.#now
    const { glowIntensity } = this.#props
    const fill = (stops: readonly Stop[]) => {
      // The inner circle lies up and to the left of the centre, which makes the disc look like a
      // lit ball.
      const disc = pen.createRadialGradient(-0.3 * radius, -0.3 * radius, 0.05 * radius, 0, 0, radius)
      for (const [at, color] of stops) disc.addColorStop(at, color)
      pen.fillStyle = disc
      fillCircle(pen, radius)
    }
    fill([
      [0, accent(0.95)],
      [0.28, accent(0.95)],
      [0.7, accent(0.5)],
      [1, accent(0.12)],
    ])
    // The white has to lie on the colour. With only the desktop behind it, it would look grey.
    fill([
      [0, white(0.85 * core)],
      [0.28, white(0)],
    ])
    pen.lineWidth = 1.1 * line
    pen.strokeStyle = accent(0.85)
    strokeCircle(pen, radius)

    pen.globalCompositeOperation = 'lighter'
    pen.fillStyle = gradient(pen, 0, 0.9 * radius, [
      [0, white((0.35 + 0.3 * core) * glowIntensity)],
      [0.4, accent(0.25 * glow * glowIntensity)],
      [1, accent(0)],
    ])
    fillCircle(pen, 0.9 * radius)
    pen.globalCompositeOperation = 'source-over'
  }

  /** An open microphone is seen at a glance, whatever else the orb shows. */
  #drawClosedRings({ pen, radius }: Frame): void {
    pen.lineWidth = 2 * this.#pixelRatio
    pen.strokeStyle = amber(1)
    // The outer ring comes first: 1 closes that one alone, 2 both, and 0 leaves the list empty.
    const rings = [ORB_OUTER_RING_FACTOR, INNER_RING].slice(0, this.#props.closedRings)
    for (const ring of rings) strokeCircle(pen, ring * radius)
  }

  #drawMeter({ accent }: Frame): void {
    const pen = this.#meter?.getContext('2d')
    if (!pen || pen.canvas.clientWidth === 0) return
    const { canvas } = pen
    const width = Math.round(canvas.clientWidth * this.#pixelRatio)
    const height = Math.round(canvas.clientHeight * this.#pixelRatio)
    // Setting a canvas's size empties it and resets its state even if the size is the same, so it
    // is set only when it differs.
    if (canvas.width !== width) canvas.width = width
    if (canvas.height !== height) canvas.height = height
    pen.clearRect(0, 0, width, height)
    const slot = width / METER_BARS
    for (let bar = 0; bar < METER_BARS; bar++) {
      // Bands without a level count as 0, so an empty list still draws a row of bars at their
      // least height.
      const level = Math.min(1, Math.max(0, this.#levels[bar] ?? 0))
      const tall = Math.max(2 * this.#pixelRatio, level * height)
      pen.fillStyle = accent(0.25 + 0.5 * level)
      pen.fillRect((bar + 0.2) * slot, height - tall, 0.6 * slot, tall)
    }
  }
}

type Stop = readonly [at: number, color: string]

/**
 * Both circles are centred on the origin, so this works only after the canvas has been moved to
 * the orb's centre.
 */
function gradient(pen: CanvasRenderingContext2D, from: number, to: number, stops: readonly Stop[]) {
  const light = pen.createRadialGradient(0, 0, from, 0, 0, to)
  for (const [at, color] of stops) light.addColorStop(at, color)
  return light
}

/**
 * The start angle shows only with dashes, where it turns the pattern; a solid circle looks the
 * same from any start.
 */
function strokeCircle(pen: CanvasRenderingContext2D, radius: number, from = 0): void {
  pen.beginPath()
  pen.arc(0, 0, radius, from, from + FULL)
  pen.stroke()
}

function fillCircle(pen: CanvasRenderingContext2D, radius: number, x = 0, y = 0): void {
  pen.beginPath()
  pen.arc(x, y, radius, 0, FULL)
  pen.fill()
}

/**
 * Only adds to the current path. The caller begins and strokes it, and can so draw many rays at
 * once.
 */
function addRay(pen: CanvasRenderingContext2D, angle: number, from: number, to: number): void {
  pen.moveTo(Math.cos(angle) * from, Math.sin(angle) * from)
  pen.lineTo(Math.cos(angle) * to, Math.sin(angle) * to)
}
