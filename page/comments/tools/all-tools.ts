// Registers every comment tool.
import './markup-tools'
import './click-tools'
import './text-box-tools'
import './drawing/ink-tools'
import './drawing/shape-tools'
import './drawing/polygon-tools'
import '../stamps/stamp-tool'
import '../measure/measure-tools'
