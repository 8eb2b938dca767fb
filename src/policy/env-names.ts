/** The name of an environment variable that a server's or a hook's declaration may use. */
export const MCP_ENV_NAME = /^[A-Za-z_][A-Za-z0-9_]{0,127}$/;

/** The name of a local MCP server or language server. */
export const MCP_SERVER_NAME = /^[A-Za-z0-9_.-]{1,64}$/;
