// The app adds `tellApp` when it attaches; a change that comes before is read with all other cookies then.
chrome.cookies.onChanged.addListener(({ cookie, cause, removed }) => {
  globalThis.tellApp?.(JSON.stringify({ cookie, cause, removed }));
});
