/** The guided tours. The first one is offered to whoever starts the program for the first time. */
import type { Tour } from '../../../src/core/help/helpData.ts'

/**
 * Each `target` is a key of TARGETS, so a control needs its entry there before a step can point at
 * it. A step with 'event:tool:line' waits for something the program reports through `event` of
 * AppHelp, and one with 'click' for a click. The order of the steps matters to their texts: the
 * prompt is explained right after a tool was chosen, because it speaks of that tool's questions.
 * The test of control names reads only the pages, so when a button or menu entry gets a new name,
 * the wording here has to be changed by hand.
 */
export const TOURS: readonly Tour[] = [
  {
    id: 'first-steps',
    title: 'First steps',
    description: 'Open a drawing, look around, draw a line and save. One minute.',
    steps: [
      {
        target: 'el:menubar',
        title: 'Everything starts here',
        text: 'The menus hold files, editing, views and help. File > Open… opens a DWG or DXF drawing. You can also drop a file onto the window.',
      },
      {
        target: 'el:z-fit',
        title: 'See the whole drawing',
        text: 'Lost in an empty view? This button always brings the whole drawing back. The mouse wheel zooms; hold it down and move to pan.',
        advanceOn: 'click',
        placement: 'left',
      },
      {
        target: 'tool:line',
        title: 'Pick a tool',
        text: 'Tools draw, change and measure. Choose Line, for example. Escape always puts a tool away again.',
        advanceOn: 'event:tool:line',
        placement: 'right',
      },
      {
        target: 'el:prompt',
        title: 'Read what comes next',
        text: 'The tool asks its questions down here. Answer with a click in the drawing, or type a value and press Enter.',
        placement: 'top',
      },
      {
        target: 'panel:layers',
        title: 'Hide what is in the way',
        text: 'Drawings are sorted into layers. Switch one off here to see the rest better. Nothing is deleted.',
        placement: 'left',
      },
      {
        target: 'cmd:save',
        title: 'Save your work',
        text: 'A dot before the name of the drawing means that something is not saved yet. This button, or Ctrl+S, saves it.',
        placement: 'bottom',
      },
    ],
  },
  {
    id: 'measure-a-room',
    title: 'Measure something',
    description: 'A distance, an angle or the area of a room.',
    steps: [
      {
        target: 'tool:measure',
        title: 'Start measuring',
        text: 'Choose Measure for a distance between two points.',
        advanceOn: 'event:tool:measure',
        placement: 'right',
      },
      {
        target: 'status:snap',
        title: 'Hit the corners exactly',
        text: 'With snapping on, the pointer jumps to ends, corners and centres when it comes near them. A small mark shows where.',
        placement: 'top',
      },
      {
        target: 'el:prompt',
        title: 'Click two points',
        text: 'Click one end, then the other. The length shows at the pointer and in the results.',
      },
      {
        target: 'tool:area',
        title: 'The area of a room',
        text: 'Choose Area, click the corners of the room one after the other, then press Enter.',
        advanceOn: 'event:tool:area',
        placement: 'right',
      },
      {
        target: 'el:units',
        title: 'In the right unit',
        text: 'Lengths are in the unit shown here. If they look a thousand times too large or too small, click it and choose the right one.',
        placement: 'top',
      },
    ],
  },
]
