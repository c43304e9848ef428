/** Results of the engines as short texts that tests can be read by. */
import type { Entity, Point, Vertex } from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'

const round = (n: number) => Number(n.toFixed(3)) + 0
const at = ({ x, y }: Point) => `${round(x)},${round(y)}`
const vertex = (v: Vertex) => at(v) + (Math.abs(v.bulge) > 1e-9 ? `~${round(v.bulge)}` : '')

export function shown(e: Entity): string {
  switch (e.type) {
    case 'LINE':
      return `${e.id}: ${at(e.p1)} ${at(e.p2)}`
    case 'ARC':
      return `${e.id}: arc ${at(e.c)} r${round(e.r)} ${Math.round(e.a0)}..${Math.round(e.a1)}`
    case 'CIRCLE':
      return `${e.id}: circle ${at(e.c)} r${round(e.r)}`
    case 'LWPOLYLINE':
      return `${e.id}: ${e.closed ? 'closed' : 'open'} ${e.vertices.map(vertex).join(' ')}`
    case 'SPLINE':
      return `${e.id}: spline ${at(e.ctrl[0])} ${at(e.ctrl.at(-1)!)}`
    case 'TEXT':
    case 'POINT':
    case 'INSERT':
      return `${e.id}: ${e.type} ${at(e.p)}${'rot' in e && round(e.rot) ? ` turned ${round(e.rot)}` : ''}`
    default:
      return `${e.id}: ${e.type}`
  }
}

export function shownSet({ change, remove, add }: EditSet): string[] {
  return [...change.map(shown), ...remove.map((id) => `${id} removed`), ...add.map(shown)]
}
