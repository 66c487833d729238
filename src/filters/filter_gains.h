// Gains of recursive filters: how much noise they let through. That is the sum of their squared weights, divided by the
// square of the sum of the weights' magnitudes. No exported operation uses them.
#pragma once

#include "core/kernel_view.h"
#include "filters/responses.h"

namespace pelx::pim {

// Of the weights along one axis.
double ShenSmoothingGain(double smoothness);
double ShenDerivativeGain(double smoothness);
double ShenSecondDerivativeGain(double smoothness);
double DericheSmoothingGain(double smoothness);
double DericheDerivativeGain(double smoothness);

// Of a filter whose smoothness may differ across and down; -1 stands for the same. Unmixed second derivatives of the
// second order have no formula: they give 0, and GainByImpulseSum tells more.
double GetGain(FilterFamily family, Response response, double smoothnessX, double smoothnessY = -1);

// Of a sampled filter.
double GainByImpulseSum(const KernelView &kernel);

} // namespace pelx::pim
