import { Button } from 'antd'
import { useEffect, useRef, useState } from 'react'
import type { LottieData } from '../animation-player/frames/lottie-data.ts'
import { type LottieView, loadAnimation } from '../animation-player/index.ts'

const SIZE = 120

/** An animation, and all that can be done with it. */
export function AnimationPlayer({ name, data }: { readonly name: string; readonly data: LottieData }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const view = useRef<LottieView>(undefined)
  const [frame, setFrame] = useState(0)

  useEffect(() => {
    const made = loadAnimation({ view: canvas.current!, keyframes: data, infinite: true })
    made.on('success', () => made.animate!.timeline.on('enterFrame', setFrame))
    view.current = made
    return () => made.destroy()
  }, [data])

  const middle = [data.op / 4, (data.op * 3) / 4] as const
  const actions: Readonly<Record<string, (view: LottieView) => void>> = {
    播放: view => view.play(),
    暂停: view => view.pause(),
    倒放: view => view.setDirection(-1),
    慢放: view => view.setSpeed(0.25),
    原速: view => view.setSpeed(1),
    往返: view => view.playSegment([0, data.op], { infinite: true, alternate: true }),
    两遍: view => view.playSegment([0, data.op], { infinite: false, alternate: false, repeats: 1 }),
    片段: view => view.playSegment(middle, { infinite: true, alternate: false }),
  }
  return (
    <div className="animation">
      <canvas ref={canvas} style={{ width: SIZE, height: SIZE }} aria-label={name} />
      <div>
        <input
          type="range"
          aria-label="帧"
          max={data.op}
          value={Math.round(frame)}
          onChange={({ target }) => {
            setFrame(Number(target.value))
            view.current?.goToAndStop(Number(target.value), true)
          }}
        />
        {Object.entries(actions).map(([text, act]) => (
          <Button key={text} size="small" onClick={() => view.current && act(view.current)}>
            {text}
          </Button>
        ))}
      </div>
    </div>
  )
}
