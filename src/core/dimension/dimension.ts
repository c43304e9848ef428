export {
  DIM_TYPE,
  dimDefFromTags,
  dimensionTags,
  dimTypeBits,
  r2000DimensionTags,
} from './codec.ts'
