/**
 * Types the map from shipped font file names to source paths.
 */
export const FONT_FILES: Record<string, string>
