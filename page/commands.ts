// Registers every command. The order decides who keeps a shortcut that two rows list (the later
// one) and which of two equally good results Tell me shows first.
import './core/file-commands'
import './viewer/view-commands'
import './viewer/commands'
import './comments/commands'
import './edit/commands'
import './pages/commands'
import './forms/commands'
import './protect/commands'
import './convert/commands'
import './print/commands'
import './start/commands'
import './ai/commands'
