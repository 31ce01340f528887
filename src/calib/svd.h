// Singular value decomposition of small matrices, for float and double.
#pragma once

namespace tov {

/// a = U diag(w) V^T with w descending, for `a` of m x n by rows. U replaces `a`, `v` is n x n, `work` has n
/// elements. False, with everything left alone, when m < n. Values that aren't finite end in some result.
template <class T>
bool decompose(T* a, int m, int n, T* w, T* v, T* work);

}  // namespace tov
