/** The phone's decoder is part of the app: there is nothing to prepare. */
export async function prepareQrDecoder(): Promise<void> {}
