/** Has texts measured with the fonts in which the canvas writes them. */
import { mtextFont } from '../../src/core/scene/canvasText.ts'
import { setTextMeasure } from '../../src/core/text/metrics.ts'

const MEASURED_PX = 100
const context = document.createElement('canvas').getContext('2d')!

setTextMeasure((text, font, bold, italic) => {
  context.font = mtextFont({ font, bold, italic }, MEASURED_PX, 'Arial')
  return context.measureText(text).width / MEASURED_PX
})
