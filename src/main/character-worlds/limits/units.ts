/**
 * Binary size units from which the larger limits are multiplied.
 */
export const KIB = 1024;
export const MIB = 1024 * KIB;
