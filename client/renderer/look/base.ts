import './base.css'
import './scroll-bars.css'
import { setStyleValues } from './values.ts'

setStyleValues(document.documentElement)
