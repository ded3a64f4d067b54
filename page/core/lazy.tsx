// Components whose code loads when they are first shown, so that the first page never waits for them.
import type { ComponentType } from 'preact'
import { useLayoutEffect } from 'preact/hooks'
import { app } from './app'
import { onEscape } from './controls/escape'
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
      const close = 'close' in props && typeof props.close === 'function' ? props.close : null
      // Whoever cancels a dialog before it shows needn't do so again.
      const release = close ? onEscape(() => close()) : () => {}
      load()
        .finally(release)
        .then(
          component => {
            Loaded = component
            redraw()
          },
          failure => {
            app.error(failure)
            // A dialog that can't show would keep the window covered.
            close?.()
          }
        )
      return release
    }, [])
    return Loaded ? <Loaded {...props} /> : null
  }
}
