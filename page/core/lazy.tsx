// Components whose code loads when they are first shown, so that the first page never waits for them.
import type { ComponentType } from 'preact'
import { useLayoutEffect } from 'preact/hooks'
import { app } from './app'
import { useRedraw } from './redraw'

/** `lazy(async () => (await import('./crop-dialog')).CropDialog)` */
export function lazy<Props extends object>(
  load: () => Promise<ComponentType<Props>>
): ComponentType<Props> {
  let Loaded: ComponentType<Props> | undefined
  return function Lazy(props) {
    const redraw = useRedraw()
    useLayoutEffect(() => {
      if (Loaded) return
      load().then(
        component => {
          Loaded = component
          redraw()
        },
        failure => {
          app.error(failure)
          // A dialog that can't show would keep the window covered.
          if ('close' in props && typeof props.close === 'function') props.close()
        }
      )
    }, [])
    return Loaded ? <Loaded {...props} /> : null
  }
}
