/** The look of the parts that an object is drawn through: everything by block, so that they take the object's own. */
import type { HeadOptions } from '../../model/entities.ts'

export const BY_OBJECT: Readonly<HeadOptions> = {
  layer: '0',
  color: 0,
  linetype: 'BYBLOCK',
  lineweight: -2,
}
