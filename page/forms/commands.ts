// Commands for filling in, signing and making forms.
import './data/commands'
import './design/commands'
import './fill/commands'
import './sign/commands'
import './xfa/commands'
