// The root of the page's interface: it arranges everything that a window shows.

export function AppWindow() {
  return <div class="window" />
}
