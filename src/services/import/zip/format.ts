// The fixed parts of a ZIP file's records, and the two compression methods that we read.
export const END_RECORD = { signature: 0x06054b50, size: 22 };
export const DIRECTORY_ENTRY = { signature: 0x02014b50, size: 46 };
export const LOCAL_HEADER = { signature: 0x04034b50, size: 30 };
export const STORED = 0;
export const DEFLATED = 8;
