export function buildWeb(): Promise<unknown>;
