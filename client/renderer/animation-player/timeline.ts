import { LottieEventer } from './frames/lottie-eventer.ts'
import { codomainBounce, euclideanModulo, isBoolean, isNumber } from './frames/tools.ts'

/** First and last frame. */
export type Segment = readonly [begin: number, end: number]

export interface PlayOptions {
  /** Without end. */
  readonly infinite?: boolean
  /** Further times after the first. */
  readonly repeats?: number
  /** Every other time runs back. */
  readonly alternate?: boolean
  /** Before the first time, in ms. */
  readonly wait?: number
  /** Before each time, in ms. */
  readonly delay?: number
}

export interface TimelineOptions extends PlayOptions {
  readonly segments?: Readonly<Record<string, Segment>>
  /** The one of them to begin with. */
  readonly initSegment?: string
  /** Time runs on after the end. */
  readonly overlapMode?: boolean
  /** 2 is twice as fast. */
  readonly timeScale?: number
}

/** What is known of the time of an animation's file. */
export interface Timing {
  readonly ip: number
  readonly op: number
  /** Frames a second. */
  readonly fr: number
}

type Step = 'held' | 'moved' | 'ended'

/**
 * Which frame is shown when. It tells "@12" when it reaches frame 12, "enterFrame" and "update" for each step,
 * "loopComplete" and "complete".
 */
export class Timeline extends LottieEventer {
  isPaused = true
  direction: 1 | -1 = 1
  timeScale: number
  /** Since `beginFrame`, in fractions too. */
  frameNum = 0
  beginFrame = 0
  endFrame = 0
  /** In whole frames. */
  duration = 0
  private living = true
  private readonly segments: Readonly<Record<string, Segment>>
  private readonly overlapMode: boolean
  private readonly timing: Timing
  private play_: Required<Omit<PlayOptions, 'wait'>>
  private repeatsCut: number
  private delayCut: number
  private waitCut: number
  private lastFrame = Number.NEGATIVE_INFINITY
  private hadEnded = false

  constructor(timing: Timing, options: TimelineOptions = {}) {
    super()
    const { infinite = false, repeats = 0, alternate = false, wait = 0, delay = 0 } = options
    this.timing = timing
    this.segments = options.segments ?? {}
    this.overlapMode = options.overlapMode ?? false
    this.timeScale = options.timeScale ?? 1
    this.play_ = { infinite, repeats, alternate, delay }
    this.repeatsCut = repeats
    this.delayCut = delay
    this.waitCut = wait
    this.setSegment(this.segments[options.initSegment ?? ''] ?? [timing.ip, timing.op])
  }

  /** The frame to be drawn. */
  get frame(): number {
    return this.beginFrame + this.frameNum
  }

  /** Whether it needs further steps. */
  get isRunning(): boolean {
    return this.living && !this.isPaused
  }

  /** Goes on by `ms`, and has `draw` show the frame before it tells of it. */
  step(ms: number, draw: (frame: number) => void): void {
    if (!this.living) return
    const result = this.advance(this.direction * this.timeScale * ms)
    const { frame } = this
    draw(frame)
    const whole = Math.trunc(frame)
    if (whole !== this.lastFrame) {
      // Backwards, a frame is reached when it has been left.
      const reached =
        this.direction > 0 || this.lastFrame === Number.NEGATIVE_INFINITY ? whole : this.lastFrame
      this.lastFrame = whole
      this.emit(`@${reached}`)
    }
    const isNewEnd = result === 'ended' && !this.hadEnded
    this.hadEnded = result === 'ended'
    if (result === 'moved') {
      this.emit('enterFrame', frame).emit('update', this.duration > 0 ? this.frameNum / this.duration : 0)
    }
    if (isNewEnd) this.emit('complete')
  }

  /** A pair of frames, or the name of one. Answers whether there is such a segment. */
  playSegment(segment: Segment | string, options: PlayOptions = {}): boolean {
    const found = typeof segment === 'string' ? this.segments[segment] : segment
    if (!found) return false
    this.setSegment(found)
    const { infinite, repeats, alternate, delay } = options
    this.play_ = {
      infinite: isBoolean(infinite) ? infinite : this.play_.infinite,
      repeats: isNumber(repeats) ? repeats : this.play_.repeats,
      alternate: isBoolean(alternate) ? alternate : this.play_.alternate,
      delay: isNumber(delay) ? delay : this.play_.delay,
    }
    if (isNumber(options.wait)) this.waitCut = options.wait
    this.replay()
    return true
  }

  replay(): void {
    this.isPaused = false
    this.living = true
    this.hadEnded = false
    this.repeatsCut = this.play_.repeats
    this.delayCut = this.play_.delay
    this.frameNum = 0
    this.direction = 1
  }

  /** In ms, or in frames. */
  goTo(value: number, isFrame = false): void {
    this.frameNum = isFrame ? value : (value * this.timing.fr) / 1000
  }

  private setSegment([begin, end]: Segment): void {
    const { ip, op } = this.timing
    this.beginFrame = isNumber(begin) ? begin : ip
    this.endFrame = isNumber(end) ? end : op
    this.duration = Math.max(0, Math.floor(this.endFrame - this.beginFrame))
  }

  private advance(ms: number): Step {
    if (this.waitCut > 0) {
      this.waitCut -= Math.abs(ms)
      return 'held'
    }
    if (this.isPaused || this.delayCut > 0) {
      if (this.delayCut > 0) this.delayCut -= Math.abs(ms)
      return 'held'
    }
    this.frameNum += (ms * this.timing.fr) / 1000
    const { duration, direction } = this
    const isOver = direction < 0 ? this.frameNum <= 0 : this.frameNum >= duration
    if (!isOver) return 'moved'
    if (this.play_.infinite || this.repeatsCut > 0) {
      this.turn()
      return 'moved'
    }
    if (!this.overlapMode) {
      this.frameNum = Math.min(Math.max(this.frameNum, 0), duration)
      this.living = false
    }
    return 'ended'
  }

  private turn(): void {
    if (this.repeatsCut > 0) this.repeatsCut--
    this.delayCut = this.play_.delay
    // Shorter than a frame, it stands still.
    if (this.duration === 0) this.frameNum = 0
    else if (this.play_.alternate) {
      this.direction = this.direction > 0 ? -1 : 1
      this.frameNum = codomainBounce(this.frameNum, 0, this.duration)
    } else {
      this.direction = 1
      this.frameNum = euclideanModulo(this.frameNum, this.duration)
    }
    this.emit('loopComplete')
  }
}
