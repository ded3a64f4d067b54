// What the window shows while no document is open.
import { app } from '../core/app'
import { run } from '../core/commands'
import { Button } from '../core/controls'
import { RecentFiles } from './recent-files'
import './start-page.css'

export function StartPage() {
  return (
    <div class="start-page">
      <div class="start-content">
        <h1>{greeting(new Date().getHours())}</h1>
        <p>
          Open a PDF to read, comment on, fill in, sign, edit or convert it. You can also drop files
          on this window.
        </p>
        <Button label="Open a file" kind="main" icon="folder-open" onClick={() => run('open')} />
        <RecentFiles />
      </div>
    </div>
  )
}

function greeting(hour: number): string {
  const part = hour < 12 ? 'morning' : hour < 18 ? 'afternoon' : 'evening'
  const { nameSet, author } = app.settings
  const name = nameSet && author ? `, ${author.split(' ')[0]}` : ''
  return `Good ${part}${name}`
}
