// Where the pointer is on its page, in the status bar. It changes with every move of the pointer, so it
// is written without a redraw of the window.
import './pointer-position.css'

let place: HTMLElement | null = null

export const PointerPosition = () => (
  <span
    class="status-position"
    ref={element => {
      place = element
    }}
  />
)

export function showPosition(text: string): void {
  if (place && place.textContent !== text) place.textContent = text
}
