import { AccessibilityManager, Application, EventSystem, extensions } from 'pixi.js-legacy'
import { LottieEventer } from './frames/lottie-eventer.ts'
import { isBoolean } from './frames/tools.ts'
import { loadJson } from './load-json.ts'
import { type AnimationOptions, LottieAnimation } from './lottie-animation.ts'
import type { PlayOptions, Segment } from './timeline.ts'

// Nobody clicks into an animation, and they would listen to the whole page.
extensions.remove(EventSystem, AccessibilityManager)

export interface LottieOptions extends AnimationOptions {
  /** Fills its box; the animation keeps its proportions in it. */
  readonly view: HTMLCanvasElement
  /** The animation itself, or the address of its file. */
  readonly keyframes?: unknown
  readonly path?: string
  /** As soon as its pictures are there; true unless said. */
  readonly autoStart?: boolean
}

/** After a longer pause, as of a hidden window, the animation goes on where it was. */
const LONGEST_STEP_MS = 200
const MAX_PIXELS = 4096

/** Plays an animation. Tells "success" when it can be seen, or "error". */
export class LottieView extends LottieEventer {
  animate: LottieAnimation | undefined
  private readonly options: LottieOptions
  private app: Application<HTMLCanvasElement> | undefined
  private lastTime = 0
  private isDestroyed = false

  constructor(options: LottieOptions) {
    super()
    this.options = options
    void this.load()
  }

  get isPaused(): boolean {
    return this.animate?.timeline.isPaused ?? true
  }

  play(): void {
    this.change(({ timeline }) => {
      timeline.isPaused = false
    })
  }
  pause(): void {
    this.change(({ timeline }) => {
      timeline.isPaused = true
    })
  }
  replay(): void {
    this.change(({ timeline }) => timeline.replay())
  }
  playSegment(segment: Segment | string, options?: PlayOptions): void {
    this.change(({ timeline }) => void timeline.playSegment(segment, options))
  }
  /** In ms, or in frames. */
  goToAndStop(value: number, isFrame?: boolean): void {
    this.change(({ timeline }) => {
      timeline.goTo(value, isFrame)
      timeline.isPaused = true
    })
  }
  goToAndPlay(value: number, isFrame?: boolean): void {
    this.change(({ timeline }) => {
      timeline.goTo(value, isFrame)
      timeline.isPaused = false
    })
  }
  setSpeed(factor: number): void {
    this.change(({ timeline }) => {
      timeline.timeScale = factor
    })
  }
  /** Negative: backwards. */
  setDirection(direction: number): void {
    this.change(({ timeline }) => {
      timeline.direction = direction < 0 ? -1 : 1
    })
  }

  /** Nothing of it stays, neither pictures nor a further frame. */
  destroy(): void {
    this.isDestroyed = true
    this.app?.ticker.stop()
    this.animate?.destroy()
    this.app?.destroy()
    this.app = undefined
    this.animate = undefined
  }

  private async load(): Promise<void> {
    const { keyframes, path = '' } = this.options
    // Whoever made it is still about to listen.
    await undefined
    try {
      const data = keyframes ?? (await loadJson(path))
      if (this.isDestroyed) return
      const prefix = this.options.prefix ?? (keyframes ? undefined : path.slice(0, path.lastIndexOf('/') + 1))
      const animation = new LottieAnimation(data, {
        ...this.options,
        ...(prefix !== undefined && { prefix }),
      })
      this.animate = animation
      animation.whenPicturesLoaded(() => this.show(animation))
    } catch (error) {
      if (!this.isDestroyed) this.emit('error', error)
    }
  }

  private show(animation: LottieAnimation): void {
    if (this.isDestroyed) return
    try {
      this.app = this.createApp(animation)
      animation.timeline.isPaused = this.options.autoStart === false
      this.change(() => {})
    } catch (error) {
      this.emit('error', error)
      return
    }
    this.emit('success', this)
  }

  private createApp({ data, group }: LottieAnimation): Application<HTMLCanvasElement> {
    const { view } = this.options
    const { w: width, h: height } = data
    const scale = Math.min(view.clientWidth / width, view.clientHeight / height) || 1
    const app = new Application<HTMLCanvasElement>({
      view,
      width,
      height,
      // The screen's own pixels, however large the animation is shown.
      resolution: Math.min(scale * devicePixelRatio, MAX_PIXELS / Math.max(width, height)),
      backgroundAlpha: 0,
      // The windows have nothing better.
      forceCanvas: true,
      autoStart: false,
    })
    app.stage.addChild(group)
    // Frames are drawn when there is something new in them.
    app.ticker.remove(app.render, app)
    app.ticker.add(() => this.tick())
    return app
  }

  /** What the host wants; a resting animation shows it, too. */
  private change(change: (animation: LottieAnimation) => void): void {
    if (!this.animate) return
    change(this.animate)
    this.lastTime = performance.now()
    this.draw(0)
  }

  private tick(): void {
    const now = performance.now()
    const step = now - this.lastTime
    this.lastTime = now
    try {
      this.draw(step > LONGEST_STEP_MS ? 0 : step)
    } catch (error) {
      // What fails once would fail at every frame.
      this.app?.ticker.stop()
      this.emit('error', error)
    }
  }

  private draw(ms: number): void {
    const { app, animate } = this
    if (!app || !animate) return
    animate.update(ms)
    app.render()
    if (animate.timeline.isRunning) app.ticker.start()
    else app.ticker.stop()
  }
}

/** The names that others have for the same options. */
interface Aliases {
  readonly container?: HTMLCanvasElement
  readonly animationData?: unknown
  readonly assetsPath?: string
  readonly initialSegment?: string
  readonly autoplay?: boolean
  readonly loop?: boolean
}

export function loadAnimation(given: Partial<LottieOptions> & Aliases): LottieView {
  const { container, animationData, assetsPath, initialSegment, autoplay, loop, ...options } = given
  const prefix = options.prefix ?? assetsPath?.replace(/(^|\/)images\/?$/, '$1')
  const path = typeof options.keyframes === 'string' ? options.keyframes : options.path
  return new LottieView({
    ...options,
    view: (options.view ?? container)!,
    keyframes: typeof options.keyframes === 'string' ? undefined : (options.keyframes ?? animationData),
    ...(path !== undefined && { path }),
    ...(prefix !== undefined && { prefix }),
    initSegment: options.initSegment ?? initialSegment ?? '',
    autoStart: isBoolean(options.autoStart) ? options.autoStart : autoplay !== false,
    infinite: isBoolean(options.infinite) ? options.infinite : loop === true,
  })
}
