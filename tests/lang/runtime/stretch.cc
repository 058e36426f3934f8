// A loadable module as users write them: a function with a keyword, and a procedure that returns through its argument.
#include <tqx.h>

TQX_ROUTINE(stretch) {
  const tqx::arguments a(call);
  const double factor = a.key(0).defined() ? a.key(0).number() : 2;
  if (factor <= 0) tqx::error("can not stretch by " + std::to_string(int(factor)));
  const auto in = a[0].numbers();
  double* out = a.result().make<double>(a[0].shape());
  for (size_t i = 0; i < in.size(); ++i) out[i] = factor * in[i];
}

TQX_ROUTINE(greet) {
  const tqx::arguments a(call);
  const std::string text = "Hello, " + a[0].text();
  if (text == "Hello, size") a[1].set(text.size());
  else if (text == "Hello, failure") throw 5;
  else a[1].set(text);
}

// What a module's own variable points to outlives a HEAP_GC.
TQX_ROUTINE(keep) {
  static tqx::variable kept;
  tqx::call_function("new_pointer", {}, kept);
  tqx::call_procedure("collect", {});
  tqx::call_procedure("show", {kept});
}

// Calls a routine of the language for each element; -1 where that fails.
TQX_ROUTINE(each) {
  const tqx::arguments a(call);
  const auto in = a[1].numbers();
  double* out = a.result().make<double>({int(in.size())});
  for (size_t i = 0; i < in.size(); ++i) {
    tqx::variable x, y;
    x.set(in[i]);
    out[i] = tqx::call_function(a[0].text(), {x}, y, {{"power", a.key(0)}}) ? y.number() : -1;
    tqx::call_procedure("leaves", {a[2], x});
  }
}
