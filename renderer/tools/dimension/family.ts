/** The dimension tools, and what else annotates a drawing. */
import type { ToolFamily } from '../toolFamily.ts'
import { DimAngularTool } from './angular.ts'
import { CenterlineTool, MarkTool } from './centers.ts'
import { DimChainTool } from './chains.ts'
import { DimArcTool, DimJoggedTool, DimRadialTool } from './curves.ts'
import { DimAlignedTool, DimLinearTool, DimOrdinateTool } from './lengths.ts'
import { MLeaderTool } from './multileader.ts'
import { DimTextEditTool } from './textEdit.ts'

export const dimensionTools = {
  create: (host) => ({
    dimlinear: new DimLinearTool(host),
    dimaligned: new DimAlignedTool(host),
    dimangular: new DimAngularTool(host),
    dimarc: new DimArcTool(host),
    dimradius: new DimRadialTool(host, 'radius'),
    dimdiameter: new DimRadialTool(host, 'diameter'),
    dimjogged: new DimJoggedTool(host),
    dimordinate: new DimOrdinateTool(host),
    dimcontinue: new DimChainTool(host, 'continue'),
    dimbaseline: new DimChainTool(host, 'baseline'),
    dimcenter: new MarkTool(host, 'DIMCENTER', 'Dim Center'),
    centermark: new MarkTool(host, 'CENTERMARK', 'Center Mark', true),
    centerline: new CenterlineTool(host),
    mleader: new MLeaderTool(host),
    textedit: new DimTextEditTool(host),
  }),
  names: {
    dimlinear: ['dli'],
    dimaligned: ['dal'],
    dimangular: ['dan'],
    dimarc: ['dar'],
    dimradius: ['dra'],
    dimdiameter: ['ddi'],
    dimjogged: ['djo'],
    dimordinate: ['dor'],
    dimcontinue: ['dco'],
    dimbaseline: ['dba'],
    dimcenter: ['dce'],
    centermark: ['cm'],
    centerline: [],
    mleader: ['mld'],
    textedit: ['ed', 'ddedit'],
  },
} satisfies ToolFamily
