// Adds to app.json what must not stand in the source. A browser gets the same from its host.
module.exports = ({ config }) => {
  const baseUrl = process.env.QUILLMERE_SERVICE_URL?.trim() ?? "";
  const publicDataToken = process.env.QUILLMERE_PUBLIC_DATA_TOKEN?.trim() ?? "";
  const publicModelService = { baseUrl, configured: baseUrl !== "" && publicDataToken !== "" };
  return { ...config, extra: { ...config.extra, publicModelService, publicDataToken } };
};
