import './base.css'
import { setStyleValues } from './values.ts'

setStyleValues(document.documentElement)
