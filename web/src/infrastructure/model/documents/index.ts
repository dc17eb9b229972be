export { CDocument } from './document';
export { CDocumentList } from './list';
export type { UploadOptions, UploadResult } from './upload';
