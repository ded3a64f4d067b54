// Registers every comment tool.
import './markup-tools'
import './click-tools'
import './text-box-tools'
import './ink-tools'
import './shape-tools'
import './polygon-tools'
import '../stamps/stamp-tool'
import '../measure/measure-tools'
