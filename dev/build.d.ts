export function buildWeb(outfile?: string): Promise<unknown>;
