/** The tools that make blocks and work on placed ones. */
import { XAttachTool } from '../../references/xattach.ts'
import type { ToolFamily } from '../toolFamily.ts'
import { AttdefTool } from './attdef.ts'
import { AttEditTool, AttSyncTool } from './attributes.ts'
import { BlockTool } from './block.ts'
import { InsertTool } from './insert.ts'
import { SymbolInsertTool } from './symbolInsert.ts'
import { XclipTool } from './xclip.ts'

export const blockTools = {
  create: (host) => ({
    block: new BlockTool(host),
    attdef: new AttdefTool(host),
    insert: new InsertTool(host),
    eattedit: new AttEditTool(host),
    attsync: new AttSyncTool(host),
    xclip: new XclipTool(host),
    symbolinsert: new SymbolInsertTool(host),
    xattach: new XAttachTool(host),
  }),
  names: {
    block: ['b', 'bmake'],
    attdef: ['att'],
    insert: ['i', 'ddinsert'],
    eattedit: ['ate', 'attedit', 'ddatte'],
    attsync: ['battman'],
    xclip: ['xc'],
    xattach: ['xa'],
  },
} satisfies ToolFamily
