/** The camera would fetch its decoder from a CDN. `scripts/prepare-qr-decoder.mjs` makes our copy. */
export async function prepareQrDecoder(): Promise<void> {
  const { prepareZXingModule } = await import("barcode-detector");
  prepareZXingModule({ overrides: OVERRIDES });
}

const OVERRIDES = { locateFile: (name: string) => `/${name}` };
