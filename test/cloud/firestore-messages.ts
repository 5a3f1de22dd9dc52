/** Messages of firestore.proto as they are read and written here. */

export interface Timestamp {
  seconds: string
  nanos: number
}
export type Fields = Record<string, Value>
export interface Value {
  nullValue?: 0
  booleanValue?: boolean
  integerValue?: string
  doubleValue?: number
  timestampValue?: Timestamp
  stringValue?: string
  bytesValue?: Buffer
  referenceValue?: string
  arrayValue?: { values: Value[] }
  mapValue?: { fields: Fields }
}
export interface Document {
  name: string
  fields: Fields
  createTime: Timestamp
  updateTime: Timestamp
}

export interface Write {
  update?: Pick<Document, 'name' | 'fields'>
  delete?: string
  verify?: string
  updateMask?: { fieldPaths: string[] }
  updateTransforms: { fieldPath: string; setToServerValue?: 'REQUEST_TIME'; increment?: Value }[]
  currentDocument?: { exists?: boolean; updateTime?: Timestamp }
}
export interface CommitResult {
  commitTime: Timestamp
  writeResults: { updateTime?: Timestamp; transformResults: Value[] }[]
}

interface Field {
  fieldPath: string
}
export interface Filter {
  compositeFilter?: { filters: Filter[] }
  fieldFilter?: { field: Field; op: string; value: Value }
  unaryFilter?: { field: Field; op: string }
}
export interface Query {
  from: { collectionId: string }[]
  where?: Filter
  orderBy: { field: Field; direction: 'ASCENDING' | 'DESCENDING' }[]
  startAt?: { values: Value[]; before: boolean }
  limit?: { value: number }
}
export interface Target {
  targetId: number
  documents?: { documents: string[] }
  query?: { parent: string; structuredQuery: Query }
  resumeToken?: Buffer
}
export interface ListenRequest {
  addTarget?: Target
  removeTarget?: number
}
export interface WriteRequest {
  writes: Write[]
}
