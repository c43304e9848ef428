/** Help > What this program can and cannot do. */
import { el, message } from '../kit.ts'

/** One bullet each. Whoever changes what the program can do changes its sentence here. */
const STATEMENTS: readonly string[] = [
  'Drawings are shown and edited as flat plans; there is no 3D. Objects with heights are drawn from above and saved flat.',
  'Paper-space layouts, their objects and viewports are read and saved back; viewport clip boundaries (polygon, circle and other closed shapes) are drawn and kept.',
  'Supported objects: lines, polylines, circles, arcs, ellipses, splines, xlines and rays, text, multiline text, points, solids, 3D faces, hatches, blocks and attributes, dimensions, leaders, multileaders, multilines, images, wipeouts and external references.',
  'Shown more simply than they are: letters and shapes along lines are left out (insulation is a plain line), wide polylines have no dashes, those whose width changes along the way are thin lines, gradient fills have one colour, and text has no frame, background or columns.',
  'Proxy objects (ACAD_PROXY_ENTITY, for example Civil 3D objects) are drawn from their saved graphics and cannot be edited; Save as DXF keeps those of a DXF as they were. Those of a DWG that the built-in converter read and other custom objects (for example AECC_ ones) are drawn the same way but are not written when you save. 3D solids (3DSOLID), BODY, REGION and custom objects without saved graphics are not shown and are not written when you save. OLE objects are drawn from their saved preview picture (a frame only when there is none it can show). Any other object type this program does not know is skipped too. Skipped objects are reported when you open the file, and you are told before saving what a save leaves out.',
  'Tables (ACAD_TABLE: equipment schedules, legends, title blocks) are shown, plotted and compared like a block of their drawn lines and text; their content is read-only here. A save (DXF or DWG) writes each table as a block: its look is kept, but it is no longer an editable AutoCAD table (edit cell text in AutoCAD). Exploding one turns it into plain lines and text.',
  'Dimensions can be edited (text override, grips, regeneration, dimension styles) when the program recognises their definition, which holds for dimensions drawn here and for most read from files; otherwise they are displayed as stored and can only be moved, copied or exploded. There is no DIMEDIT/DIMTEDIT command, and an exploded dimension is no longer a dimension.',
  'DXF is read and written as text: binary DXF files do not open, and DXF is saved in AutoCAD 2000 format, which later versions open as well.',
  'Saving as DXF is the reliable option. With the free ODA File Converter installed, DWG is saved in AutoCAD 2018 format (or an older version you choose), and Save writes a drawing opened from DWG back to its file in its own version, keeping the previous file as a .bak copy. Without it, saving as DWG is experimental and off by default (Edit > Preferences); layouts and viewports may appear empty in AutoCAD, and text rotation and some hatches can be lost.',
  'DWG files are opened through a converter, and what it cannot read is missing here. Help > Converter log… shows what it reported.',
  'The ODA File Converter is optional and installed separately: it adds saving to DWG (2000 to 2018) and opening drawings the built-in converter cannot read. Everything else works without it.',
  'Fonts: compiled shape fonts (SHX) are replaced by one stroke font, and outline fonts that this computer lacks by another, so widths differ slightly from the original. Hebrew, Chinese, Japanese and Korean text is shown but cannot be plotted.',
]

/**
 * Needs neither the app nor the host: the text is fixed, so it reads the same whatever converter
 * is installed or drawing is open. A statement that depends on the converter therefore has to name
 * its condition itself, as the one about saving DWG does.
 */
export async function limitations(): Promise<void> {
  // The list is built anew for each call, since an element can stand in only one place in the
  // page. Its bullets follow the order of STATEMENTS, so moving a sentence there moves it here.
  // The tabindex of 0 lets the list take the keyboard focus, which a plain list cannot; when it is
  // higher than its box, the arrow keys can then scroll it without a mouse.
  const list = el(
    'ul',
    { class: 'limitations', tabindex: 0 },
    STATEMENTS.map((text) => el('li', { text })),
  )
  // The promise settles together with that of the message, so a caller can wait for it, and a
  // failure to show the dialog reaches that caller. Nothing is read from the result, because there
  // is nothing to choose or to store.
  await message(
    'What this program can and cannot do',
    'Please read before relying on it for important work:',
    list,
  )
}
