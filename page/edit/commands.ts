// Commands that change what is on the pages.
import './tool/commands'
import './add/commands'
import './links/commands'
import './objects/commands'
import './spelling/commands'
import './replacing/commands'
